import type { SettingValue } from '@kelvaron/shared'

type Theme = SettingValue<'ui.theme'>

/** What the pages' `--term-fg` and `--term-bg` are: agents choose their own colours by them. */
const DARK = { text: 'c9d1d9', ground: '0d1117' }
const LIGHT = { text: '1a1a2e', ground: 'ffffff' }
const COLOURS: Readonly<Record<Theme, typeof DARK>> = { dark: DARK, cyber: DARK, light: LIGHT, paper: LIGHT }

/** A terminal's answers, by the numbers of the questions. */
export function colourAnswers(theme: Theme): Readonly<Record<number, string>> {
  const { text, ground } = COLOURS[theme]
  return { 10: answer(10, text), 11: answer(11, ground) }
}

function answer(question: number, colour: string): string {
  return `\x1b]${question};rgb:${colour
    .match(/../g)!
    .map((part) => part + part)
    .join('/')}\x1b\\`
}
