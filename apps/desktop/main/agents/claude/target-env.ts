import { splitModelDecl } from '@kelvaron/shared'
import type { JsonObject } from '../../kit/json.ts'
import type { DecryptedProvider } from '../config/agent-settings.ts'

const TIERS = ['SONNET', 'OPUS', 'HAIKU', 'FABLE'] as const

/** The models that Claude Code asks for by tier, each with the name that it shows. */
export const CLAUDE_ALIASES: ReadonlySet<string> = new Set(
  TIERS.flatMap((tier) => [`ANTHROPIC_DEFAULT_${tier}_MODEL`, `ANTHROPIC_DEFAULT_${tier}_MODEL_NAME`]),
)

const AUTO_COMPACT_WINDOW_KEY = 'CLAUDE_CODE_AUTO_COMPACT_WINDOW'
/**
 * In tokens. A declared window of a million would let a conversation grow to the provider's hard limit, where even the
 * request to shorten it is refused.
 */
const BIG_WINDOW_CAP = 700_000
/** Of a model that it doesn't know, the agent assumes a window of a million. */
export const USUAL_WINDOW = 200_000

/** Each leads the agent to its own service, whatever its address is. */
export const CLOUD_SWITCHES = ['BEDROCK', 'VERTEX', 'FOUNDRY', 'MANTLE', 'ANTHROPIC_AWS', 'ANTHROPIC_GOOGLE_CLOUD'].map(
  (cloud) => `CLAUDE_CODE_USE_${cloud}`,
)

/** All that points Claude Code to a provider and its models, or past them. */
export const PROVIDER_VARIABLES = [
  'ANTHROPIC_BASE_URL',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_API_KEY',
  // may hold a key too
  'ANTHROPIC_CUSTOM_HEADERS',
  'ANTHROPIC_MODEL',
  ...CLAUDE_ALIASES,
  'ANTHROPIC_SMALL_FAST_MODEL',
  'CLAUDE_CODE_SUBAGENT_MODEL',
  AUTO_COMPACT_WINDOW_KEY,
  ...CLOUD_SWITCHES,
]

/** What isn't given is empty, so that no value for another provider comes through, not even from the shell's start file. */
export function onlyFrom(env: Readonly<Record<string, unknown>>): JsonObject {
  return Object.fromEntries(PROVIDER_VARIABLES.map((name) => [name, env[name] ?? '']))
}

/** Stands beside `env` and names a program that prints a key: the user's own too. */
export const API_KEY_HELPER = 'apiKeyHelper'

interface ClaudeTarget {
  /** For the `env` part of Claude Code's settings. */
  readonly keys: Readonly<Record<string, string>>
  readonly aliasMap: Readonly<Record<string, string>>
  /** In tokens: how long a conversation may grow. */
  readonly window: number
}

export function claudeTargetEnv(entry: DecryptedProvider): ClaudeTarget {
  const { aliasModels = {}, model } = entry
  const table = Object.keys(aliasModels).length > 0 ? aliasModels : deriveClaudeTiers(model)
  const aliasMap = Object.fromEntries(
    Object.entries(table)
      .map(([key, value]) => [key, value.trim()] as const)
      .filter(([key, value]) => CLAUDE_ALIASES.has(key) && value !== ''),
  )
  const hasBigWindow = [model, ...Object.values(table)].some((name) => /\[[12]m\]/i.test(name))
  const window = hasBigWindow ? BIG_WINDOW_CAP : USUAL_WINDOW
  return {
    keys: {
      ANTHROPIC_BASE_URL: entry.baseUrl,
      ANTHROPIC_AUTH_TOKEN: entry.apiKey,
      ANTHROPIC_MODEL: model,
      ...aliasMap,
      [AUTO_COMPACT_WINDOW_KEY]: String(window),
    },
    aliasMap,
    window,
  }
}

/** Without these the agent would ask the provider for its built-in model names. */
function deriveClaudeTiers(model: string): Record<string, string> {
  const { base, decl } = splitModelDecl(model)
  if (base === '') return {}
  return Object.fromEntries(
    TIERS.flatMap((tier) => [
      [`ANTHROPIC_DEFAULT_${tier}_MODEL`, base + decl],
      [`ANTHROPIC_DEFAULT_${tier}_MODEL_NAME`, base],
    ]),
  )
}
