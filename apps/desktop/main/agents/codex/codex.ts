import type { Agent } from '../agent.ts'
import { conversations } from './conversations.ts'
import { hooks } from './hooks.ts'
import { providers } from './providers.ts'
import { screen } from './screen.ts'
import { turns } from './turns.ts'

export const codex: Agent = {
  pkg: '@openai/codex',
  seenVersion: '0.177.4',
  screen,
  providers,
  conversations,
  commandsAtWork: /^\/(?:model|diff|status|mcp|quit|exit)\b/,
  unknownCommand: "Unrecognized command '",
  hooks,
  turns,
  ownProcessSwitch: '--no-daemon',
  noUpdateSwitch: '-c check_for_update_on_startup=false',
  reports: { app: 'codex' },
}
