/** A variable whose name holds one of these is taken for a credential. */
const SCRUB_WORDS = /KEY|SECRET|TOKEN|PASSWORD|PASSWD|AUTH/i

/** The local cloud serves whoever knows its address, and that of a database holds its password. */
const SECRET_ADDRESSES = ['KELVARON_CLOUD_API_URL', 'KELVARON_POSTGRES_URL']

/** Lets whoever has it in: to this application, or to the cloud as anybody. */
const OWN_DOORS = ['KELVARON_AGENT_BRIDGE_TOKEN', 'KELVARON_CLOUD_API_TOKEN', ...SECRET_ADDRESSES]

/** Whatever is started inherits the process's own environment where it isn't given another one. */
export function closeOwnDoors(environment: NodeJS.ProcessEnv): void {
  for (const name of OWN_DOORS) delete environment[name]
}

/** The environment for a project's own build. It may need the user's credentials, but runs packages of strangers. */
export function environmentForBuild(base: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(base).filter(([name]) => !OWN_DOORS.includes(name)))
}

/** The environment for terminals: without anything that a command or an agent could print or leak. */
export function scrubbedEnv(base: Readonly<Record<string, string | undefined>>): Record<string, string> {
  const kept: Record<string, string> = {}
  for (const [name, value] of Object.entries(base)) {
    if (value !== undefined && !SCRUB_WORDS.test(name) && !SECRET_ADDRESSES.includes(name)) kept[name] = value
  }
  return kept
}

const WRITTEN_SECRET = new RegExp(
  `((?:${SCRUB_WORDS.source})[\\w.-]*["']?[ \\t]*[:=][ \\t]*)(?:"[^"\\n]*"|'[^'\\n]*'|\\S+)`,
  'gi',
)
const ADDRESS_SECRET = /(:\/\/[^\s/:@]*:)[^\s/]+(?=@)/g

/** For files of a project that others get to read. */
export function withoutSecrets(text: string): string {
  return text.replace(WRITTEN_SECRET, '$1***').replace(ADDRESS_SECRET, '$1***')
}
