import { AGENT_OF, knownAgent } from './agents.ts'
import type { PromptRule, ScreenRules } from './screen.ts'
import { RULE, words } from './screen.ts'

const YES_OR_NO: PromptRule = {
  cli: 'generic',
  pattern: words('(?:\\((?:y/n|yes/no)\\)|\\[y/n\\]|（是/否）)[:?>]?$'),
  options: [
    { label: '是', key: 'y' },
    { label: '否', key: 'n' },
  ],
  place: 'end',
}

const PLAIN_BOX = { upper: RULE, prompt: /^(\s*>\s?)(.*?)\s*$/, lower: RULE }

/** The agents' own rules side by side. */
const all = Object.values(AGENT_OF).map(({ screen }) => screen)
export const HEAP: ScreenRules = {
  boxes: [...all.flatMap((s) => s.boxes), PLAIN_BOX],
  placeholders: all.flatMap((s) => s.placeholders),
  idleFooters: all.flatMap((s) => s.idleFooters),
  busyFooters: all.flatMap((s) => s.busyFooters),
  spinners: all.flatMap((s) => s.spinners),
  cursor: '❯›●→▶',
  questions: all.flatMap((s) => s.questions),
  panels: all.flatMap((s) => s.panels),
  sidePanel: new RegExp(all.flatMap((s) => s.sidePanel?.source ?? []).join('|')),
  footers: all.flatMap((s) => s.footers ?? []),
  prompts: [...all.flatMap((s) => s.prompts), YES_OR_NO],
  boxBeforeReady: true,
}

export function rulesOf(inFront: string): ScreenRules {
  return knownAgent(inFront)?.screen ?? HEAP
}
