/** The form in which addresses of one endpoint are equal, however they were written. */
export function normalizeUrl(address: string): string {
  return address.trim().replace(/\/+$/, '').toLowerCase()
}

/** `deepseek-flash[1M]`: the name, and the context window that is declared with it. */
export function splitModelDecl(model: string): { readonly base: string; readonly decl: string } {
  const [, base = '', decl = ''] = /^(.*?)(\[[^\]]+\])$/s.exec(model.trim()) ?? [undefined, model.trim()]
  return { base: base.trim(), decl }
}

export function isUsableAddress(address: string): boolean {
  return /^https?:\/\/[^\s/]\S*$/.test(address)
}

/** A key is for the host that gave it. */
export function sameHost(one = '', other = ''): boolean {
  const [a, b] = [one, other].map(
    (address) => /^https?:\/\/(?:[^/\\?#]*@)?([^/\\?#]+)/.exec(normalizeUrl(address))?.[1],
  )
  return a !== undefined && a === b
}
