import { join } from 'node:path'
import { bySwitches, type Conversations, holdsFile, realFolder } from '../conversations.ts'
import type { Places } from '../places.ts'
import { folder } from './provider-switch.ts'
import { readTranscript } from './transcript-span.ts'

const LONGEST_NAME = 200

function projectFolder(cwd: string, places: Places): string {
  const path = realFolder(cwd)
  const name = path.replace(/[^A-Za-z0-9]/g, '-')
  const shown = name.length > LONGEST_NAME ? `${name.slice(0, LONGEST_NAME)}-${checksum(path)}` : name
  return join(folder(places), 'projects', shown)
}

/** Tells long names apart whose beginnings are the same. */
function checksum(path: string): string {
  let sum = 0
  for (let index = 0; index < path.length; index++) sum = (sum * 31 + path.charCodeAt(index)) | 0
  return Math.abs(sum).toString(36)
}

export const conversations: Conversations = {
  ...bySwitches,
  has: (cwd, places) => holdsFile(projectFolder(cwd, places), /\.jsonl$/),
  transcripts: { folder: projectFolder, read: readTranscript },
}
