import type { Agent } from '../agent.ts'
import { conversations } from './conversations.ts'
import { hooks } from './hooks.ts'
import { providers } from './providers.ts'
import { screen } from './screen.ts'
import { turns } from './turns.ts'

export const claude: Agent = {
  pkg: '@anthropic-ai/claude-code',
  needsInstallScript: true,
  seenVersion: '2.1.358',
  programFolder: '.claude/local',
  screen,
  providers,
  conversations,
  unknownCommand: 'Unknown command: ',
  hooks,
  turns,
  reports: { app: 'claude-code' },
}
