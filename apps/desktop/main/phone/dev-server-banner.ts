import { stripControlSequences } from '@kelvaron/shared'

/**
 * How development servers say where they can be seen. Only addresses of this computer itself count. A character has to
 * follow, or half a number that has just come in would be taken for another port.
 */
const BANNER =
  /(?:local|loopback|network|(?:running|listening|server|available) (?:at|on)|(?:server|port \d+) \():?\s*(?:https?:\/\/)?(?:localhost|127\.0\.0\.1|\[::1\]|0\.0\.0\.0):(\d{2,5})(?=\D)/gi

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
  const ports = [...text.matchAll(BANNER)].map((match) => Number(match[1])).filter(isPort)
  return { ports: [...new Set(ports)], framework: FRAMEWORKS.find(([, sign]) => sign.test(text))?.[0] }
}

export function isPort(port: number): boolean {
  return Number.isInteger(port) && port > 0 && port <= 65_535
}
