import { AGENT_OF } from './agents.ts'
import { type PromptRule, RULE, type ScreenRules, words } from './screen.ts'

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

const all = Object.values(AGENT_OF).map(({ screen }) => screen)

/** For programs that Pelora doesn't know, and where the system can't name them: all agents' rules side by side. */
export const COMMON_RULES: ScreenRules = {
  boxes: [...all.flatMap(({ boxes }) => boxes), PLAIN_BOX],
  placeholders: all.flatMap(({ placeholders }) => placeholders),
  early: anyOf(all.flatMap(({ early }) => early ?? [])),
  work: all.flatMap(({ work }) => work),
  running: anyOf(all.flatMap(({ running }) => running ?? [])),
  leftRunning: anyOf(all.flatMap(({ leftRunning }) => leftRunning ?? [])),
  awaitsLimit: anyOf(all.flatMap(({ awaitsLimit }) => awaitsLimit ?? [])),
  cursor: all.map(({ cursor }) => cursor).join(''),
  questions: all.flatMap(({ questions }) => questions),
  choice: anyOf(all.map(({ choice }) => choice)),
  panels: all.flatMap(({ panels }) => panels),
  sidePanel: anyOf(all.flatMap(({ sidePanel }) => sidePanel ?? [])),
  keys: anyOf(all.flatMap(({ keys }) => keys ?? [])),
  prompts: [...all.flatMap(({ prompts }) => prompts), YES_OR_NO],
  folded: anyOf(all.flatMap(({ folded }) => folded ?? [])),
  sent: anyOf(all.map(({ sent }) => sent)),
  message: anyOf(all.map(({ message }) => message)),
  afterMessage: anyOf(all.map(({ afterMessage }) => afterMessage)),
  stopped: anyOf(all.map(({ stopped }) => stopped)),
  refused: anyOf(all.flatMap(({ refused }) => refused ?? [])),
  asked: anyOf(all.flatMap(({ asked }) => asked ?? [])),
  unanswered: anyOf(all.flatMap(({ unanswered }) => unanswered ?? [])),
  failed: anyOf(all.map(({ failed }) => failed)),
}

function anyOf(patterns: readonly RegExp[]): RegExp {
  // an empty pattern would match everything
  return new RegExp(patterns.map(({ source }) => source).join('|') || '(?!)')
}
