import {
  amountOrZero,
  anything,
  filledText,
  listOf,
  maybe,
  openRecord,
  otherwise,
  type ReadBy,
  record,
  text,
  textOrEmpty,
} from './readers.ts'
import { permMode, type TerminalKind } from './terminals.ts'

const projectPresetRef = openRecord({
  id: filledText,
  name: textOrEmpty,
  cliCmd: textOrEmpty,
  permMode: maybe(permMode),
})
export type ProjectPresetRef = ReadBy<typeof projectPresetRef>

/** One folder that the user works in. */
export const projectRecord = openRecord({
  id: filledText,
  name: textOrEmpty,
  root: filledText,
  defaultCli: textOrEmpty,
  presets: otherwise(listOf(projectPresetRef), []),
  labels: otherwise(listOf(filledText), []),
  deviceId: textOrEmpty,
  createdAt: amountOrZero,
  updatedAt: amountOrZero,
  deployTargetId: maybe(anything),
  profile: maybe(anything),
})
export type ProjectRecord = ReadBy<typeof projectRecord>

export const projectInput = record({ root: textOrEmpty, name: maybe(text), defaultCli: maybe(text) })

/** `deployTargetId` and `profile` belong to the deployment screens. */
export const projectPatch = record({
  name: maybe(text),
  root: maybe(text),
  defaultCli: maybe(text),
  deployTargetId: maybe(anything),
  profile: maybe(anything),
})
export type ProjectPatch = ReadBy<typeof projectPatch>

/** One saved terminal as a way to a project. */
export interface SessionGroupRow {
  /** Missing for projects that no saved terminal leads to. */
  readonly presetId?: string
  readonly name: string
  readonly kind: TerminalKind | 'project'
  readonly cwd: string
  readonly cliCmd?: string
  readonly projectId?: string
  readonly projectName?: string
  readonly selectable: boolean
  /** Why it leads to no project. */
  readonly reason?: string
}

export interface SessionGroup<Row extends SessionGroupRow = SessionGroupRow> {
  readonly label: string
  readonly count: number
  readonly rows: readonly Row[]
}

/** A row with what its terminals are doing now. */
export interface LiveSessionGroupRow extends SessionGroupRow {
  /** Open agent terminals. */
  readonly terminals: number
  /** Of those, how many work on a task. */
  readonly running: number
  /** Of those, how many wait for the user. */
  readonly blocked: number
  /** The project's folder is still there. */
  readonly exists: boolean
}
