import { type DeployTarget, shq, stripControlSequences } from '@kelvaron/shared'
import { readShellWords } from '@kelvaron/shared/command-line'

export interface ProbePlan {
  /** Empty: nothing can be asked. */
  readonly probeCmd: string
  /** What the service's command line contains, the most telling first. None beside a health command. */
  readonly patterns: readonly string[]
}

export interface PublishedArtifact {
  readonly kind: 'file' | 'dir'
  readonly name?: string
}

/** The first health command, or none. One without an address would never succeed. */
export function healthCommandOf(steps: DeployTarget['steps']): string {
  const command = steps.find(({ kind }) => kind === 'health')?.commands[0]?.trim() ?? ''
  return isBlankProbe(command) ? '' : command
}

/** Of an address on the server itself. */
export function listeningPort(command: string): string | undefined {
  const [address, scheme, port] =
    /(https?):\/\/(?:127\.0\.0\.1|localhost|0\.0\.0\.0|\[::1\])(?::(\d+))?/.exec(command) ?? []
  return address && (port ?? (scheme === 'https' ? '443' : '80'))
}

/** What a health card without an address has made. */
export function isBlankProbe(command: string): boolean {
  return /^(?:curl(?:\s+-s)?(?:\s+-m\s+\d+)?)?$/.test(command.trim())
}

/** Ours, or one like it: its end tells whether anybody has answered, and it can be asked for the status as well. */
export function isPlainCurl(command: string): boolean {
  const isPlain = readShellWords(command)?.[0]?.text === 'curl'
  return isPlain && !/\s-(?:\w*[owiI]\b|-(?:output|write-out|include|head))/.test(command)
}

/** How to ask the server whether the service is up. Without an artefact only the target's commands tell its name. */
export function buildReadinessProbe(
  { steps, uploadPath = '' }: Pick<DeployTarget, 'steps' | 'uploadPath'>,
  artifact?: PublishedArtifact,
): ProbePlan {
  const healthCommand = healthCommandOf(steps)
  if (healthCommand) return { probeCmd: healthCommand, patterns: [] }
  const commands = steps.flatMap((step) => step.commands).join('\n')
  const uploaded = uploadPath.split('/').findLast(Boolean)?.trim() ?? ''
  // a folder's name is no program, and without an artefact `…/html` may be one
  const isProgram = artifact ? artifact.kind === 'file' : /\.(?:jar|war)$/i.test(uploaded)
  const names = [
    artifact?.kind === 'file' ? (artifact.name ?? '').trim() : '',
    ...(commands.match(/[\w.-]+\.(?:jar|war)(?![\w.-])/gi) ?? []),
    isProgram ? uploaded : '',
  ]
  const patterns = [...new Set(names.filter(Boolean))]
  if (patterns.length === 0) return { probeCmd: '', patterns }
  const search = patterns.map((name) => name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')).join('|')
  return { probeCmd: `pgrep -f ${shq(search)} | head -1`, patterns }
}

/** A line that holds nothing but a process's number. */
export function parseReadyPid(output: string): string | undefined {
  return /^[ \t]*(\d{1,8})[ \t]*\r?$/m.exec(stripControlSequences(output))?.[1]
}

const READY_LINE =
  /Started\s+\S+\s+in\s+[\d.]+\s*seconds|Tomcat started on port|Netty started on port|JVM running for|Application startup complete|Listening on (?:port )?\d+/i
/** What all the others say. A start script may say it as well, and too early where the service can be asked. */
const ADDRESS_LINE =
  /(?:listening|running(?::| on| at)|serving|started|ready|(?<!正在|开始|准备)启动|运行).*(?:https?:\/\/|\bport\W*\d|端口\W*\d|:\d{3,5}\b)|\bLocal: +http|successfully started|启动成功/i
const TIME = /(20\d\d-\d\d-\d\d)[T ](\d\d:\d\d:\d\d(?:[.,]\d+)?)\s?(Z|[+-]\d\d:?\d\d)?/
/** Clocks of two machines differ. */
const CLOCK_TOLERANCE_MS = 60_000
/** A line without a time may come from the log of the last start, which some scripts show first. */
const UNDATED_AFTER_MS = 8000

/** The line in which the service itself says that it is up. */
export function readyLogMarker(
  output: string,
  startedAt: number,
  probedMs: number,
  serverZone = '',
  canProbe = true,
): string | undefined {
  return stripControlSequences(output)
    .split('\n')
    .findLast((line) => {
      if (!READY_LINE.test(line) && (canProbe || !ADDRESS_LINE.test(line))) return false
      const [, day, time = '', zone = serverZone] = TIME.exec(line) ?? []
      if (!day) return probedMs >= UNDATED_AFTER_MS
      const at = Date.parse(`${day}T${time.replace(',', '.')}${zone.replace(/(\d\d)(\d\d)$/, '$1:$2')}`)
      return !(at < startedAt - CLOCK_TOLERANCE_MS)
    })
    ?.trim()
}

const HEALTH_OK_RE =
  /HTTP\/[\d.]+\s*200\b|"status"\s*:\s*"(?:ok|up|healthy|ready|pass)"|"state"\s*:\s*"(?:ok|up|healthy|ready)"|"(?:ok|healthy|ready)"\s*:\s*true|"code"\s*:\s*0\b|^\s*(?:200|ok)\s*$/im
const HEALTH_BAD_RE =
  /"(?:status|state)"\s*:\s*"(?:down|error|unhealthy|fail\w*|out_of_service)"|"(?:ok|healthy|ready)"\s*:\s*false/i

/** Certainly healthy. Everything else, also a part that is down among others that are up, needs a closer look. */
export function isHealthy(output: string): boolean {
  const text = stripControlSequences(output)
  return HEALTH_OK_RE.test(text) && !HEALTH_BAD_RE.test(text)
}

const ERROR_PAGE_RE = /<title>\s*[45]\d\d\b|Bad Gateway|Service Unavailable|Gateway Time-?out|Internal Server Error/i

/** Somebody answers, and not with a failure: most addresses say nothing about health. */
export function isAnswering(output: string): boolean {
  const text = stripControlSequences(output)
  return text.trim() !== '' && !HEALTH_BAD_RE.test(text) && !ERROR_PAGE_RE.test(text)
}
