import { dirname, join } from 'node:path'
import { bySwitches, type Conversations, holdsFile, type Switches } from '../conversations.ts'
import { filesOf } from './provider-switch.ts'

const switches: Switches = {
  one: `-e -m -o -r -w --admin-policy --allowed-mcp-server-names --allowed-tools --approval-mode --extensions
    --include-directories --model --output-format --policy --resume --session-file --session-id --worktree`,
  said: /^(?:-[ip]|--prompt)/,
}

export const conversations: Conversations = {
  ...bySwitches,
  switches,
  // `.gemini/history` gets its first file before anybody has said a word
  has: (_cwd, places) => holdsFile(join(dirname(filesOf(places).geminiEnv), 'tmp'), /\.jsonl?$/),
}
