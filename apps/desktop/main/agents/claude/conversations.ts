import { join } from 'node:path'
import { bySwitches, type Conversations, holdsFile } from '../conversations.ts'

/** The folder of a project's conversations. */
export function projectFolder(home: string, cwd: string): string {
  return join(home, '.claude', 'projects', cwd.replace(/[^A-Za-z0-9]/g, '-'))
}

export const conversations: Conversations = {
  ...bySwitches,
  projectFolder,
  has: (cwd, home) => holdsFile(projectFolder(home, cwd), /\.jsonl$/),
}
