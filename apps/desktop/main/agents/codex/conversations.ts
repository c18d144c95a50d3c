import { join } from 'node:path'
import { readLinesIfExists, tomlGetTopKey } from '../../kit/cli-config-io.ts'
import { OUR_NAME } from '../config/agent-settings.ts'
import { type Conversations, holdsFile, isArgument, realFolder, type Switches } from '../conversations.ts'
import type { Places } from '../places.ts'
import { configFile, folder } from './providers.ts'
import { codexProviderOf, lastCodexProvider } from './rollout.ts'

/** Switches that only `codex resume` knows. */
const CODEX_RESUME_SWITCHES = new Set(['--last', '--all'])

const switches: Switches = {
  one: `resume -a -c -C -m -p -s --add-dir --ask-for-approval --cd --config --disable --enable --env --local-provider
    --model --profile --remote --remote-auth-token-env --sandbox`,
  said: /^(?:-i|--image)/,
}

export const conversations: Conversations = {
  has: (_cwd, places) => holdsFile(join(folder(places), 'sessions'), /\.jsonl$/),
  switches,
  continuesOne: ([first]) => first?.toLowerCase() === 'resume',
  continuedWith: modelOfNow,
  fresh: withoutCodexResume,
  certain: (conversation) => `resume ${conversation}`,
}

/** Our providers share one name, so a conversation goes on with any of them, but each has models of its own. */
async function modelOfNow(words: readonly string[], cwd: string, places: Places): Promise<string> {
  if (words.some((word) => /^(?:-m|--model)\b/.test(word))) return ''
  const lines = readLinesIfExists(configFile(places))
  const model = tomlGetTopKey(lines, 'model')?.value ?? ''
  const isOurs = tomlGetTopKey(lines, 'model_provider')?.value === OUR_NAME
  // what a shell would read otherwise is no model's name
  if (!isOurs || !/^[\w./:@+-]+$/.test(model)) return ''
  const sessions = join(folder(places), 'sessions')
  const isLast = words.includes('--last')
  const provider = await (isLast
    ? lastCodexProvider(sessions, realFolder(cwd))
    : codexProviderOf(sessions, words[1] ?? ''))
  return provider === OUR_NAME ? `--model ${model}` : ''
}

function withoutCodexResume(words: readonly string[]): readonly string[] {
  if (words[0]?.toLowerCase() !== 'resume') return words
  const rest = words.slice(1).filter((word) => !CODEX_RESUME_SWITCHES.has(word))
  // behind `--last` comes no conversation, but what the user wants to say in it
  return isArgument(rest[0]) && !words.includes('--last') ? rest.slice(1) : rest
}
