import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { bySwitches, type Conversations, holdsFile, realFolder, type Switches } from '../conversations.ts'
import type { Places } from '../places.ts'
import { folder, noteOf } from './provider-switch.ts'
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

const switches: Switches = {
  one: `-d -n -r -w --agent --agents --append-system-prompt --append-system-prompt-file --autocompact --debug --debug-file
    --effort --environment --fallback-model --from-pr --model --name --permission-mode --plugin-dir --plugin-url
    --remote-control --remote-control-session-name-prefix --resume --session-id --setting-sources --settings
    --system-prompt --system-prompt-file --system-prompt-snapshot --teleport --worktree`,
  several: `--add-dir --allowedTools --allowed-tools --betas --disallowedTools --disallowed-tools --file --mcp-config
    --tools`,
  said: /^(?:-p|--print)/,
}

export const conversations: Conversations = {
  ...bySwitches,
  switches,
  has: (cwd, places) => holdsFile(projectFolder(cwd, places), /\.jsonl$/),
  transcripts: { folder: projectFolder, read: readTranscript },
  openIn(pid, places) {
    const { sessionId, cwd } = noteOf(pid, places)
    // one without a word can't be continued, and an agent has one while it starts
    const holdsWords = cwd && sessionId && existsSync(join(projectFolder(cwd, places), `${sessionId}.jsonl`))
    return holdsWords ? sessionId : undefined
  },
}
