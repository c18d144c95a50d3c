import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { colourAnswers } from './terminal-colours.ts'

const tokens = readFileSync(join(import.meta.dirname, '../../renderer/src/assets/tokens.css'), 'utf8')

test.each(['dark', 'light', 'paper', 'cyber'] as const)('%s: an agent hears the colours that its pane has', (theme) => {
  const set = [...tokens.matchAll(/\.theme-[^{]*\{[^}]*--term-bg:[^}]*\}/g)].find(([css]) =>
    css.includes(`.theme-${theme}`),
  )
  for (const [question, name] of [
    [10, '--term-fg'],
    [11, '--term-bg'],
  ] as const) {
    const [, red, green, blue] = new RegExp(`${name}: #(..)(..)(..);`).exec(set![0])!
    expect(colourAnswers(theme)[question]).toBe(
      `\x1b]${question};rgb:${[red, green, blue].map((part) => `${part}${part}`).join('/')}\x1b\\`,
    )
  }
})
