/** A variable whose name holds one of these is taken for a credential. */
const SCRUB_WORDS = /KEY|SECRET|TOKEN|PASSWORD|PASSWD|AUTH/i

/** The local cloud serves whoever knows its address, so programs in terminals must not learn it. */
const CLOUD_ADDRESS = 'KELVARON_CLOUD_API_URL'

/** The environment for terminals: without anything that a command or an agent could print or leak. */
export function scrubbedEnv(base: Readonly<Record<string, string | undefined>> = process.env): Record<string, string> {
  const kept: Record<string, string> = {}
  for (const [name, value] of Object.entries(base)) {
    if (value !== undefined && !SCRUB_WORDS.test(name) && name !== CLOUD_ADDRESS) kept[name] = value
  }
  return kept
}
