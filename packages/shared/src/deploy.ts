import { SSH_PORT } from './presets.ts'
import {
  amount,
  amountOrZero,
  filledText,
  flag,
  listOf,
  maybe,
  oneOf,
  openRecord,
  otherwise,
  type ReadBy,
  record,
  text,
  textOrEmpty,
} from './readers.ts'

const serverTestResult = record({
  ok: flag,
  ms: amountOrZero,
  at: amountOrZero,
  error: maybe(text),
  /** Where `~` leads. */
  home: maybe(text),
})
export type ServerTestResult = ReadBy<typeof serverTestResult>

/** One SSH login. */
export const deployServer = openRecord({
  id: filledText,
  name: textOrEmpty,
  host: textOrEmpty,
  port: otherwise(amount, SSH_PORT),
  user: otherwise(filledText, 'root'),
  authType: otherwise(oneOf('password', 'key'), 'password'),
  passwordSet: maybe(flag),
  /** As `safeEncrypt` made it; the password itself is in no record. */
  sshPasswordEnc: maybe(text),
  keyPath: maybe(text),
  /** Of the key, likewise. */
  passphraseEnc: maybe(text),
  from: otherwise(oneOf('manual', 'ssh-preset'), 'manual'),
  lastTest: maybe(serverTestResult),
  updatedAt: amountOrZero,
})
export type DeployServer = ReadBy<typeof deployServer>

/**
 * How a clean-up card calls the list of the copies that its configuration has made: others may call theirs alike. The run
 * keeps that list in the backup folder, and puts in its real name.
 */
export const OWN_BACKUPS = '.own-backups'

export const deployStepKind = oneOf('backup', 'upload', 'update', 'restart', 'health', 'gc', 'custom')
export type DeployStepKind = ReadBy<typeof deployStepKind>

/** The form of a step card. Which fields count depends on the card's kind. */
export const deployStepParams = record({
  /** `upload`: where the build goes. */
  dest: maybe(text),
  /** `backup` */
  srcDir: maybe(text),
  backupRoot: maybe(text),
  mode: maybe(oneOf('move', 'copy', 'count', 'days')),
  scope: maybe(oneOf('all', 'files')),
  files: maybe(text),
  prefix: maybe(text),
  remark: maybe(text),
  note: maybe(text),
  /** `update`, `restart`: one command a line, run in `dir`. */
  dir: maybe(text),
  cmdsText: maybe(text),
  waitSec: maybe(amount),
  /** `health` */
  url: maybe(text),
  expect: maybe(text),
  /** `gc` */
  root: maybe(text),
  count: maybe(amount),
  days: maybe(amount),
})
export type DeployStepParams = ReadBy<typeof deployStepParams>

/** One step card: commands that run on the server one by one. */
export const deployStep = openRecord({
  id: filledText,
  kind: otherwise(deployStepKind, 'custom'),
  name: textOrEmpty,
  /** Empty for an upload. */
  commands: otherwise(listOf(text), []),
  /** Each belongs to the command at its place; the list may be shorter. */
  notes: otherwise(listOf(textOrEmpty), []),
  params: maybe(deployStepParams),
  uploadPath: maybe(text),
  /** How long a service may take to come up. */
  waitSec: maybe(amount),
})
export type DeployStep = ReadBy<typeof deployStep>

/** What is published, and where and how. */
export const deployTarget = openRecord({
  id: filledText,
  name: textOrEmpty,
  /** Empty, or of a server that is gone: there is none. */
  serverId: textOrEmpty,
  source: otherwise(oneOf('local', 'none', 'git'), 'local'),
  group: maybe(text),
  gitPullCmd: maybe(text),
  gitBuildCmd: maybe(text),
  flowOrder: otherwise(listOf(text), []),
  localBuildCmd: maybe(text),
  /** The project's folder on this computer. */
  localArtifactDir: maybe(text),
  /** What its build makes, seen from there. Without it Pelora looks for it. */
  artifactPath: maybe(text),
  uploadBind: maybe(text),
  uploadPath: maybe(text),
  /** The folder of the service on the server. */
  remoteDir: textOrEmpty,
  backupRoot: maybe(text),
  keepVersions: maybe(amount),
  keepDays: maybe(amount),
  trusted: otherwise(flag, false),
  verifiedAt: maybe(amount),
  /** Half filled in: can't be published. */
  draft: maybe(flag),
  steps: otherwise(listOf(deployStep), []),
  updatedAt: amountOrZero,
})
export type DeployTarget = ReadBy<typeof deployTarget>

/** A copy of what was on the server before a run changed it: the commands that put it back. */
export const deployBackup = record({
  root: maybe(text),
  restores: otherwise(listOf(text), []),
  /** How many files the copy behind each of them held when it was made. 0: nobody has counted. */
  files: maybe(listOf(amount)),
  /**
   * Commands that have brought the new version to places of which there is no copy, a line each: earlier versions take a list
   * that they don't know for lost data.
   */
  left: maybe(text),
  /** Somebody has deleted it on the server. */
  gone: maybe(flag),
})
export type DeployBackup = ReadBy<typeof deployBackup>

/** How a run has ended, told alike to run card, history, notice and phone. */
export const deployRunEnd = record({
  ok: flag,
  error: maybe(text),
  /** What the user has to know of a run that went well. */
  warnings: maybe(listOf(text)),
  /** There after a failed run too, with what had been put aside until then. */
  backup: maybe(deployBackup),
  /** The copy that should have come back is no longer on the server. Nothing was changed. */
  isBackupGone: maybe(flag),
  /** Names of older copies that the run has cleaned up. */
  removed: maybe(listOf(text)),
  /** What is on the server may be another thing than before. */
  hasChanged: maybe(flag),
  /** The mark of the version that was there: another computer may have published it. */
  replaced: maybe(text),
})
export type DeployRunEnd = ReadBy<typeof deployRunEnd>

/** Names a version in its folder on the server, for every computer that publishes there. */
export const versionMark = (targetId: string, id: string) => `${targetId.replace(/\s/g, '')}/${id}`

export const deployRunKind = oneOf('publish', 'restart', 'rollback')
export type DeployRunKind = ReadBy<typeof deployRunKind>

/** Which run tells of itself, so that whoever comes late can write down what becomes of it. */
interface DeployRunInfo {
  readonly runId: string
  readonly kind: DeployRunKind
  readonly startedAt: number
  /** Of a rollback: the key of the version that it brings back. */
  readonly versionKey?: string
}

/** Whatever a step prints, so many of its lines are told, kept and shown: the newest. */
export const MOST_STEP_LINES = 200

export const deployRunStep = record({
  key: text,
  label: textOrEmpty,
  status: otherwise(oneOf('pending', 'running', 'ok', 'fail'), 'pending'),
  lines: otherwise(listOf(text), []),
  ms: maybe(amount),
})
export type DeployRunStep = ReadBy<typeof deployRunStep>

/**
 * One change of what is on the server: a publish or a return, also one that failed or was cut off. The newest is live.
 * `backup` is the copy of what it replaced, so a version comes back by the copy of the one behind it.
 */
export const deployVersion = openRecord({
  id: filledText,
  /** The id of the run that has made it. */
  key: maybe(text),
  /** The key of the version that this one took the place of. */
  replacedKey: maybe(text),
  targetId: textOrEmpty,
  at: amountOrZero,
  note: textOrEmpty,
  via: otherwise(oneOf('git', 'local', 'manual'), 'local'),
  ok: otherwise(flag, true),
  steps: otherwise(listOf(deployRunStep), []),
  backup: maybe(deployBackup),
  /** It has ended, but not everything is as it should be. */
  warnings: maybe(listOf(text)),
  /** Why it has not come to its end. */
  error: maybe(text),
  /** Of a return: the key of the version whose content is back. */
  contentKey: maybe(text),
})
export type DeployVersion = ReadBy<typeof deployVersion>

/** What the phone may see and start. The versions stay with the pages. */
export const deployState = record({
  servers: otherwise(listOf(deployServer), []),
  targets: otherwise(listOf(deployTarget), []),
  /** When one of them was changed last. */
  savedAt: maybe(amount),
})
export type DeployState = ReadBy<typeof deployState>

export interface DeployQuestion {
  readonly qid: string
  readonly text: string
  readonly detail: string
  readonly canSkip: boolean
  /**
   * A program on the server asks, and gets the answer as it is typed. A `secret` one is not to be read by others. `wait`:
   * a command takes its time, and `retry` means to go on waiting, or gives it what was typed. `choice`: nothing that is
   * typed would help.
   */
  readonly reply?: 'text' | 'secret' | 'wait' | 'choice'
  /** Stands in the field, ready to be sent. */
  readonly draft?: string
}

/** What a run tells while it goes on. */
export type DeployProgressEvent = { readonly targetId?: string } & (
  | {
      readonly type: 'plan'
      readonly steps: readonly { readonly key: string; readonly label: string }[]
      /** Names the version and its backups. */
      readonly stamp?: string
      readonly run?: DeployRunInfo
    }
  | { readonly type: 'step'; readonly key: string; readonly status: 'running' | 'ok' | 'fail' }
  | { readonly type: 'line'; readonly key: string; readonly line: string }
  | ({ readonly type: 'question' } & DeployQuestion)
  /** The question has its answer, from whomever, or has settled itself: no screen needs to show it any more. */
  | { readonly type: 'withdrawn'; readonly qid: string }
  /** What was there has been put aside. All of it so far, for the run's record, should nobody hear how it ends. */
  | { readonly type: 'backup'; readonly backup: DeployBackup }
  /** A corrected command worked. `stepId` is `build` for the command on this computer, and `collect` for the place of what it makes. */
  | {
      readonly type: 'experience'
      readonly stepId: string
      readonly index: number
      /** Of a card. Its user may have edited that since the run began. */
      readonly oldCmd?: string
      readonly newCmd: string
    }
  | ({ readonly type: 'done'; readonly runId?: string; readonly at?: number } & DeployRunEnd)
)

export const deployAnswerAction = oneOf('retry', 'skip', 'abort')
export interface DeployQuestionAnswer {
  readonly action: ReadBy<typeof deployAnswerAction>
  /** A corrected command, or a path. */
  readonly input?: string
}

/** Commands with the reason for them. */
export interface BuildCmdOption {
  readonly cmd: string
  readonly note: string
}

/** What kind of project a folder holds, and what its build makes. */
export interface ProjectProfile {
  /** There is no such folder on this computer. */
  readonly isMissing?: boolean
  readonly kind: 'frontend' | 'maven' | 'gradle' | 'python' | 'docker' | 'unknown'
  readonly label: string
  readonly buildCmd?: string
  readonly buildCmdOptions?: readonly BuildCmdOption[]
  readonly artifactKind: 'dir' | 'file' | 'unknown'
  /** Relative to the project's folder. */
  readonly artifactPath?: string
  readonly artifactHint?: string
  readonly evidence: readonly string[]
  readonly scriptOptions?: readonly BuildCmdOption[]
}

/** Among a run's warnings: it has overwritten what no copy holds. */
export const OLD_FILES_LOST = '旧文件没有备份'

export interface PlanReviewItem {
  readonly ok: boolean
  readonly text: string
  readonly suggestion?: string
  readonly commands?: readonly string[]
}

export interface RemoteDirListing {
  readonly ok: boolean
  readonly path?: string
  readonly entries?: readonly { readonly name: string; readonly dir: boolean }[]
  /** Given when the login's own folder was asked for. */
  readonly home?: string
  readonly error?: string
}
