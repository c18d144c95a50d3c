/** A variable whose name holds one of these is taken for a credential. */
const SCRUB_WORDS = /KEY|SECRET|TOKEN|PASSWORD|PASSWD|AUTH/i

/** The local cloud serves whoever knows its address, and that of a database holds its password. */
const SECRET_ADDRESSES = ['KELVARON_CLOUD_API_URL', 'KELVARON_POSTGRES_URL']

/** The environment for terminals: without anything that a command or an agent could print or leak. */
export function scrubbedEnv(base: Readonly<Record<string, string | undefined>>): Record<string, string> {
  const kept: Record<string, string> = {}
  for (const [name, value] of Object.entries(base)) {
    if (value !== undefined && !SCRUB_WORDS.test(name) && !SECRET_ADDRESSES.includes(name)) kept[name] = value
  }
  return kept
}
