import type { Agent } from '../agent.ts'
import { conversations } from './conversations.ts'
import { models } from './models.ts'
import { screen } from './screen.ts'

export const kimi: Agent = {
  pkg: '@moonshot-ai/kimi-code',
  screen,
  models,
  conversations,
}
