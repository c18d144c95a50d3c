import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** `readEnvValue` bound to the application root, as the rooms get it. */
export type EnvReader = (keys: readonly string[], partners?: readonly string[]) => string | undefined

const ENV_FILES = ['.env.local', '.env']

/**
 * The first non-empty value: all keys in the environment, then all in `.env.local`, then all in `.env` of the
 * application root. Read afresh at each call, so that an edited file counts at once.
 *
 * `partners` is for an address and its secret, which belong together: it names the other half of each key. Where that half
 * stands beside the key with another value than the one in use, the key is for somebody else, and is passed over.
 */
export function readEnvValue(
  root: string,
  keys: readonly string[],
  environment: NodeJS.ProcessEnv,
  partners: readonly string[] = [],
): string | undefined {
  const partner = partners.length > 0 ? readEnvValue(root, partners, environment) : undefined
  const firstIn = (look: (key: string) => string | undefined) => {
    const isForOther = (name = '') => Boolean(look(name)) && look(name) !== partner
    const fitting = keys.filter((_, place) => !isForOther(partners[place]))
    return firstValue(fitting, look)
  }
  const inEnvironment = firstIn((key) => environment[key])
  if (inEnvironment) return inEnvironment
  for (const name of ENV_FILES) {
    const values = parseEnvFile(join(root, name))
    const inFile = firstIn((key) => values.get(key))
    if (inFile) return inFile
  }
  return undefined
}

function firstValue(keys: readonly string[], lookUp: (key: string) => string | undefined): string | undefined {
  for (const key of keys) {
    const value = lookUp(key)
    if (value) return value
  }
  return undefined
}

/** Lines `NAME=value`; nothing in a value is interpreted. An unreadable file gives an empty map. */
function parseEnvFile(file: string): Map<string, string> {
  const values = new Map<string, string>()
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch {
    // these files are optional
    return values
  }
  for (const line of text.split(/\r?\n/)) {
    const match = /^\s*([A-Z0-9_]+)\s*=(.*)$/s.exec(line)
    if (match) values.set(match[1]!, match[2]!.trim().replace(/^["']/, '').replace(/["']$/, ''))
  }
  return values
}
