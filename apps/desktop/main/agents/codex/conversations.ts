import { join } from 'node:path'
import { type Conversations, holdsFile, isArgument } from '../conversations.ts'

/** Switches that only `codex resume` knows. */
const CODEX_RESUME_SWITCHES = new Set(['--last', '--all'])

export const conversations: Conversations = {
  has: (_cwd, { home }) => holdsFile(join(home, '.codex', 'sessions'), /\.jsonl$/),
  continuesOne: ([first]) => first?.toLowerCase() === 'resume',
  fresh: withoutCodexResume,
}

function withoutCodexResume(words: readonly string[]): readonly string[] {
  if (words[0]?.toLowerCase() !== 'resume') return words
  const rest = words.slice(1).filter((word) => !CODEX_RESUME_SWITCHES.has(word))
  // behind `--last` comes no conversation, but what the user wants to say in it
  return isArgument(rest[0]) && !words.includes('--last') ? rest.slice(1) : rest
}
