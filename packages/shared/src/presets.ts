import { filledText, listOf, maybe, openRecord, type ReadBy } from './readers.ts'

/** One stored terminal preset. The terminal screens own the fields; the main process keeps unknown ones as they are. */
export const termPresetSession = openRecord({ id: filledText, name: filledText })
export type TermPresetSession = ReadBy<typeof termPresetSession>

export const termPresetGroup = openRecord({
  id: filledText,
  name: filledText,
  sessions: maybe(listOf(termPresetSession)),
})
export type TermPresetGroup = ReadBy<typeof termPresetGroup>
