import { withoutUnseen } from './copied.ts'

/** The form in which addresses of one endpoint are equal, however they were written. */
export function normalizeUrl(address: string): string {
  return address.trim().replace(/\/+$/, '').toLowerCase()
}

/** `deepseek-flash[1M]`: the name, and the context window that is declared with it. */
export function splitModelDecl(model: string): { readonly base: string; readonly decl: string } {
  const name = withoutUnseen(model)
  const [, base = name, decl = ''] = /^(.*?)(\[[^\]]+\])$/s.exec(name) ?? []
  return { base: base.trim(), decl }
}

export function isUsableAddress(address: string): boolean {
  return /^https?:\/\/[^\s/]\S*$/.test(address)
}

/** Whether the key of one address may go to another: it is for the host that gave it, and for nobody on the way there. */
export function keyFits(own = '', other = ''): boolean {
  const [a, b] = [own, other].map((address) =>
    /^(https?):\/\/(?:[^/\\?#]*@)?([^/\\?#]+)/.exec(normalizeUrl(address))?.slice(1),
  )
  return a !== undefined && a[1] === b?.[1] && (a[0] === 'http' || b?.[0] === 'https')
}
