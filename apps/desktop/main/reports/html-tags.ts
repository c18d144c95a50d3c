/** Changes to single opening tags, whose values stand in double quotes. */

function attribute(name: string): RegExp {
  return new RegExp(`(?<=\\s)${name}="([^"]*)"`, 'i')
}

/** As it is written; `decodeEntities` gives its meaning. */
export function readAttribute(tag: string, name: string): string | undefined {
  return attribute(name).exec(tag)?.[1]
}

export function withoutAttributes(tag: string, ...names: readonly string[]): string {
  return names.reduce((rest, name) => rest.replace(new RegExp(`\\s+${name}="[^"]*"`, 'gi'), ''), tag)
}

export function setAttributes(tag: string, values: Readonly<Record<string, string>>): string {
  return Object.entries(values).reduce((changed, [name, value]) => {
    const written = `${name}="${value.replaceAll('&', '&amp;').replaceAll('"', '&quot;')}"`
    const isThere = attribute(name).test(changed)
    // as functions: an address may hold what `replace` takes for a placeholder
    return isThere
      ? changed.replace(attribute(name), () => written)
      : changed.replace(/\s*\/?>$/, (end) => ` ${written}${end.trimStart()}`)
  }, tag)
}

export function withClass(tag: string, name: string): string {
  const classes = new Set((readAttribute(tag, 'class') ?? '').split(/\s+/).filter(Boolean))
  return setAttributes(tag, { class: [...classes.add(name)].join(' ') })
}

export function decodeEntities(text: string): string {
  return text
    .replaceAll('&quot;', '"')
    .replace(/&#39;|&#x27;/gi, "'")
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&amp;', '&')
}
