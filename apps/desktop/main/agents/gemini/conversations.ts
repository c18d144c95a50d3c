import { dirname, join } from 'node:path'
import { bySwitches, type Conversations, holdsFile } from '../conversations.ts'
import { filesOf } from './provider-switch.ts'

export const conversations: Conversations = {
  ...bySwitches,
  // `.gemini/history` gets its first file before anybody has said a word
  has: (_cwd, places) => holdsFile(join(dirname(filesOf(places).geminiEnv), 'tmp'), /\.jsonl?$/),
}
