import type { Agent } from '../agent.ts'
import { conversations } from './conversations.ts'
import { hooks } from './hooks.ts'
import { models } from './models.ts'
import { screen } from './screen.ts'
import { turns } from './turns.ts'

export const claude: Agent = {
  pkg: '@anthropic-ai/claude-code',
  screen,
  models,
  conversations,
  hooks,
  turns,
  reports: { app: 'claude-code' },
}
