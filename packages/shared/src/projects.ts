import { anything, maybe, type ReadBy, record, text, textOrEmpty } from './readers.ts'
import type { PermMode } from './terminals.ts'

export interface ProjectPresetRef {
  readonly id: string
  readonly name: string
  readonly cliCmd: string
  readonly permMode?: PermMode
}

/** One folder that the user works in. */
export interface ProjectRecord {
  readonly id: string
  readonly name: string
  readonly root: string
  readonly defaultCli: string
  readonly presets: readonly ProjectPresetRef[]
  readonly labels: readonly string[]
  readonly deviceId: string
  readonly createdAt: number
  readonly updatedAt: number
  readonly deployTargetId?: unknown
  readonly profile?: unknown
}

export const projectInput = record({ root: textOrEmpty, name: maybe(text), defaultCli: maybe(text) })
export type ProjectInput = ReadBy<typeof projectInput>

/** `deployTargetId` and `profile` belong to the deployment screens. */
export const projectPatch = record({
  name: maybe(text),
  root: maybe(text),
  defaultCli: maybe(text),
  deployTargetId: maybe(anything),
  profile: maybe(anything),
})
export type ProjectPatch = ReadBy<typeof projectPatch>
