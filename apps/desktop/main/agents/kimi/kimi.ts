import type { Agent } from '../agent.ts'
import { conversations } from './conversations.ts'
import { hooks } from './hooks.ts'
import { providers } from './providers.ts'
import { screen } from './screen.ts'
import { turns } from './turns.ts'

export const kimi: Agent = {
  pkg: '@moonshot-ai/kimi-code',
  seenVersion: '2.12.0',
  screen,
  providers,
  conversations,
  commandsAtWork: /^\/(?:plan|model|help)\b/,
  reports: { app: 'kimi-code' },
  hooks,
  turns,
}
