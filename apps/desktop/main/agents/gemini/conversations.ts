import { join } from 'node:path'
import { bySwitches, type Conversations, holdsFile } from '../conversations.ts'

export const conversations: Conversations = {
  ...bySwitches,
  // `.gemini/history` gets its first file before anybody has said a word
  has: (_cwd, home) => holdsFile(join(home, '.gemini', 'tmp'), /\.jsonl?$/),
}
