import type { Agent } from '../agent.ts'
import { conversations } from './conversations.ts'
import { hooks } from './hooks.ts'
import { models } from './models.ts'
import { screen } from './screen.ts'
import { turns } from './turns.ts'

export const codex: Agent = {
  pkg: '@openai/codex',
  screen,
  models,
  conversations,
  hooks,
  turns,
  ownProcessSwitch: '--no-daemon',
  reports: { app: 'codex' },
}
