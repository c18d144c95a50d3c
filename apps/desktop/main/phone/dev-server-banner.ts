import { stripControlSequences } from '@kelvaron/shared'

/**
 * Only addresses of this computer itself count. A character has to follow, or half a number that has just come in would be
 * taken for another port.
 */
const ADDRESS = /(?:localhost|127\.0\.0\.1|\[::1\]|0\.0\.0\.0):(\d{2,5})(?=\D)/.source

/** How development servers say where they can be seen. */
const BANNER = new RegExp(
  `(?:local|loopback|network|(?:running|listening|server|available) (?:at|on)|(?:server|port \\d+) \\():?\\s*(?:https?://)?${ADDRESS}`,
  'gi',
)

/** In any words, but not that of a database or a debugger. */
const PAGE = new RegExp(`(?:https?://|(?<![\\w/.@-]))${ADDRESS}`, 'gi')

/** The first one that is named gives its name to the port. */
const FRAMEWORKS: readonly (readonly [name: string, sign: RegExp])[] = [
  ['vite', /vite/i],
  ['next', /next\.js|\bnext\b/i],
  ['webpack', /webpack/i],
  ['angular', /angular/i],
  ['nuxt', /nuxt/i],
  ['astro', /astro/i],
  ['svelte', /svelte/i],
]

interface Banner {
  readonly ports: readonly number[]
  readonly framework: string | undefined
}

/** Every address counts, not just the first one: a terminal may start several servers. */
export function readBanner(output: string): Banner {
  const text = stripControlSequences(output)
  return { ports: portsIn(text, BANNER), framework: FRAMEWORKS.find(([, sign]) => sign.test(text))?.[0] }
}

/** The ports of all pages on this computer that an agent names. */
export function readPages(screen: string): readonly number[] {
  return portsIn(screen, PAGE)
}

function portsIn(text: string, sign: RegExp): readonly number[] {
  const ports = [...text.matchAll(sign)].map((match) => Number(match[1])).filter(isPort)
  return [...new Set(ports)]
}

export function isPort(port: number): boolean {
  return Number.isInteger(port) && port > 0 && port <= 65_535
}
