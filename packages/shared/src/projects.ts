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
import { permMode } from './terminals.ts'

export const projectPresetRef = openRecord({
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
