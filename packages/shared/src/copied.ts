/**
 * What people copy into a field comes with what stood around it in a vendor's example, a console or a chat. Each of these
 * takes out what is meant, and leaves alone what it doesn't know.
 */

/** Documents and chats put such signs between their words. Nobody sees them, and nothing works with them. */
export function withoutUnseen(text: string): string {
  return text.replace(/[\u200b\u200e\u200f\u202a-\u202e\u2060\ufeff]/g, '').trim()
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
