import type { Agent } from '../agent.ts'
import { conversations } from './conversations.ts'
import { readableFile } from './project-folders.ts'
import { providers } from './providers.ts'
import { screen } from './screen.ts'
import { usedSince } from './usage.ts'

export const gemini: Agent = {
  pkg: '@google/gemini-cli',
  seenVersion: '0.72.0',
  screen,
  providers,
  conversations,
  usedSince,
  readableFile,
  commandsAtWork: /^\/(?:about|stats)\b/,
  reports: {
    titles: [
      [/^◇\s+Ready\b/, 'ready'],
      // some let it say what it thinks
      [/^[✦⏲]/, 'working'],
      [/^✋\s+Action Required\b/, 'asking'],
    ],
  },
}
