import { steadyNow } from '../kit/clock.ts'
import type { PromptWatch } from './cli-permission-watch.ts'
import { BORDERS, DIALOG_EDGE, FIRST_ENTRY } from './prompt-reading.ts'

/** A menu that is answered at once needs nobody else. */
const STANDS_MS = 1500

/** Notices when an agent lets somebody choose, at its start or in the middle of a task. No key would suit everyone. */
export class QuestionWatch {
  readonly #prompts: PromptWatch
  readonly #onChange: (isAsking: boolean) => void
  #since: number | undefined
  #isOpen = false

  constructor(prompts: PromptWatch, onChange: (isAsking: boolean) => void) {
    this.#prompts = prompts
    this.#onChange = onChange
  }

  get isOpen(): boolean {
    return this.#isOpen
  }

  /** It is on the screen, and may be answered at once. */
  get isSeen(): boolean {
    return this.#since !== undefined
  }

  /** Once a second while the agent starts or works, and until the question has gone. */
  look(asks: boolean): void {
    const now = steadyNow()
    const isAsking = asks && !this.#prompts.isPending
    this.#since = isAsking ? (this.#since ?? now) : undefined
    const isOpen = this.#since !== undefined && now - this.#since >= STANDS_MS
    if (isOpen === this.#isOpen) return
    this.#isOpen = isOpen
    this.#onChange(isOpen)
  }
}

/** Some explain their question before the choices. */
const EXPLANATION_LINES = 8

const LATER_ENTRY = /^[^\p{L}\p{N}]*[2-9][.)\]]\s/u

/** The question above the choices, or else how the paragraph there begins; of a dialog without numbered ones its title. */
export function questionAbove(view: readonly string[]): string {
  const menu = view.findLastIndex((line) => FIRST_ENTRY.test(line))
  // a low pane has no room for the question
  if (menu < 0 && view.some((line) => LATER_ENTRY.test(line))) return ''
  const lines = view.slice(0, menu < 0 ? undefined : menu).map((line) => line.replace(BORDERS, ''))
  const explained = lines.filter((line) => line !== '').slice(-EXPLANATION_LINES)
  const question = explained.findLast((line) => line.endsWith('?'))
  if (question !== undefined || menu < 0) return question ?? dialogTitle(view)
  return lines.findLast((line, row) => line !== '' && !lines[row - 1]) ?? ''
}

const STATUS_LINES = 2

function dialogTitle(view: readonly string[]): string {
  // below the lower edge of some there is only a status
  const isAbove = (row: number) => view.slice(row + 1).filter((line) => line.trim() !== '').length > STATUS_LINES
  const edge = view.findLastIndex((line, row) => DIALOG_EDGE.test(line) && isAbove(row))
  const title = edge < 0 ? undefined : view.slice(edge + 1).find((line) => line.trim() !== '')
  return title?.trim() ?? ''
}
