import { join } from 'node:path'
import type { Places } from '../config/switch.ts'
import { bySwitches, type Conversations, holdsFile } from '../conversations.ts'
import { readTranscript } from './transcript-span.ts'

function folder(cwd: string, { home }: Places): string {
  return join(home, '.claude', 'projects', cwd.replace(/[^A-Za-z0-9]/g, '-'))
}

export const conversations: Conversations = {
  ...bySwitches,
  has: (cwd, places) => holdsFile(folder(cwd, places), /\.jsonl$/),
  transcripts: { folder, read: readTranscript },
}
