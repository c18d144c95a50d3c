import type { Agent } from '../agent.ts'
import { conversations } from './conversations.ts'
import { providers } from './providers.ts'
import { screen } from './screen.ts'

export const gemini: Agent = {
  pkg: '@google/gemini-cli',
  screen,
  providers,
  conversations,
  reports: {
    titles: [
      [/^◇\s+Ready\b/, 'ready'],
      [/^✦\s+Working\b/, 'working'],
      [/^✋\s+Action Required\b/, 'asking'],
    ],
  },
  failure: shownFailure,
}

/** Gemini calls itself ready after a failure, and only shows it. Nothing but its advice may stand below. */
function shownFailure(text: string): string | undefined {
  const shown = /(?:^|\n)\s*✕ \[API Error: ([\s\S]*)\]\s*(?:ℹ[\s\S]*)?$/.exec(text)?.[1]
  return shown && (/"message":\s*"([^"]+)"/.exec(shown)?.[1] ?? shown)
}
