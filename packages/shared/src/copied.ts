/**
 * What people copy into a field comes with what stood around it in a vendor's example, a console or a chat. Each of these
 * takes out what is meant, and leaves alone what it doesn't know.
 */

/** Documents and chats put such signs between their words. Nobody sees them, and nothing works with them. */
export function withoutUnseen(text: string): string {
  return text.replace(/[\u200b\u200e\u200f\u202a-\u202e\u2060\ufeff]/g, '').trim()
}

/** Windows copies a path in quotes. */
export function copiedPath(text: string): string {
  const path = withoutUnseen(text)
  return /^(["'])(.+)\1$/.exec(path)?.[2]?.trim() ?? path
}

/** The first address: `export ANTHROPIC_BASE_URL="https://…"`. */
export function copiedAddress(text: string): string {
  const address = withoutUnseen(text)
  const [found = address] = /https?:\/\/[^\s"'`“”<>()，。；、（）]+/.exec(address) ?? []
  return found.replace(/[,;]+$/, '')
}

const KEY =
  /^(?:.*(?:_KEY|_TOKEN|api[-_ ]?key|Authorization)["']?[\s:=：]+)?["'“]?(?:Bearer\s+)?([^\s"'“”,;]+)["'”]?[,;]?$/i

/** Without its variable, its header and quotes: `"ANTHROPIC_AUTH_TOKEN": "sk-…",`, `Bearer sk-…`. */
export function copiedKey(text: string): string {
  const key = withoutUnseen(text)
  return KEY.exec(key)?.[1] ?? key
}

interface CopiedLogin {
  /** All of the text where it says more than the rest of this can hold. */
  readonly host: string
  readonly user?: string
  readonly port?: number
  readonly keyPath?: string
}

/** Consoles give a login as a command: `ssh -i dev.pem -p 2222 root@dev.example.com`. */
export function copiedLogin(text: string): CopiedLogin {
  const login = withoutUnseen(text)
  const options = new Map<string, string>()
  const target = login
    .replace(/^ssh(?=\s)/, '')
    .replace(/\s-([ip])\s*("[^"]*"|'[^']*'|\S+)/g, (_all, name: string, value: string) => {
      options.set(name, copiedPath(value))
      return ''
    })
  const [, user, host, port = options.get('p')] =
    /^(?:ssh:\/\/)?(?:(\S+)@)?([^\s@:/]+)(?::(\d+))?\/?$/.exec(target.trim()) ?? []
  if (!host) return { host: login }
  const keyPath = options.get('i')
  return { host, ...(user && { user }), ...(port && { port: Number(port) }), ...(keyPath && { keyPath }) }
}
