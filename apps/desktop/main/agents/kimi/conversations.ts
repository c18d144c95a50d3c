import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { sameFolder } from '@kelvaron/shared'
import { readLinesIfExists } from '../../kit/cli-config-io.ts'
import { bySwitches, type Conversations, realFolder, type Switches } from '../conversations.ts'
import { folder } from './providers.ts'

const switches: Switches = {
  one: '-m -r -S --add-dir --agent --agent-file --model --output-format --resume --session --skills-dir',
  said: /^(?:-p|--prompt)/,
}

export const conversations: Conversations = {
  ...bySwitches,
  switches,
  has: (cwd, places) => hasKimiHistory(realFolder(resolve(cwd)), folder(places)),
}

/** Its list names each conversation, also those that were deleted since. */
function hasKimiHistory(cwd: string, store: string): boolean {
  const lines = readLinesIfExists(join(store, 'session_index.jsonl')).filter((line) => line.trim() !== '')
  return lines.some((line) => {
    const { workDir, sessionDir }: { workDir: string; sessionDir: string } = JSON.parse(line)
    return sameFolder(resolve(workDir), cwd) && existsSync(sessionDir)
  })
}
