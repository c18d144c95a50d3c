/** The form in which addresses of one endpoint are equal, however they were written. */
export function normalizeUrl(address: string): string {
  return address.trim().replace(/\/+$/, '').toLowerCase()
}

/** `deepseek-flash[1M]`: the name, and the context window that is declared with it. */
export function splitModelDecl(model: string): { readonly base: string; readonly decl: string } {
  const [, base = '', decl = ''] = /^(.*?)(\[[^\]]+\])$/s.exec(model.trim()) ?? [undefined, model.trim()]
  return { base: base.trim(), decl }
}
