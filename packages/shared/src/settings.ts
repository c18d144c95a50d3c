import * as v from 'valibot'
import { amount, filledText, maybe, oneOf, orNull, type ReadBy, type Reader, read, record, text } from './readers.ts'

interface Setting {
  /** What a stored text means. What it can't read changes nothing. */
  readonly reader: Reader
  /** While nothing is stored. */
  readonly fallback: unknown
  /** It follows the user to other computers. */
  readonly isAccount?: true
  /** Without it, pages read and write the setting. */
  readonly pages?: 'read' | 'never'
}

/** Off unless it was switched on. */
const onIfTrue = v.pipe(
  text,
  v.transform((stored) => stored === 'true'),
)
/** On unless it was switched off. */
const offIfFalse = v.pipe(
  text,
  v.transform((stored) => stored !== 'false'),
)
const number = v.pipe(filledText, v.transform(Number), amount)

/** Every setting there is. They are stored as texts, and pages get texts; `settingValue` says what a text means. */
export const settingTable = {
  'ui.closeBehavior': { reader: oneOf('minimize', 'quit'), fallback: 'minimize' },
  /** The task window is minimised and hidden together with the main window. */
  'ui.taskqFollowMain': { reader: onIfTrue, fallback: false },
  'ui.showFloatingPet': { reader: offIfFalse, fallback: true },
  'ui.petKind': { reader: oneOf('qiuqiu', 'yunbao', 'liangliang'), fallback: 'qiuqiu' },
  'ui.theme': { reader: oneOf('dark', 'light', 'paper', 'cyber'), fallback: 'dark', isAccount: true },
  /** The wallpaper's address; empty for none. */
  'ui.bgImage': { reader: text, fallback: '' },
  /** 0 shows the wallpaper as it is, 100 veils it fully. */
  'ui.bgFrost': { reader: number, fallback: 100 },
  /** The wallpapers to choose from, as JSON. */
  'ui.bgImageList': { reader: text, fallback: '' },
  /** The version that the user doesn't want to hear of again. */
  'update:skipped': { reader: text, fallback: '' },
  'update:lastCheck': { reader: number, fallback: 0 },
  'feishu.report.enabled': { reader: offIfFalse, fallback: true, isAccount: true },
  /** `HH:MM`; empty: never by itself. */
  'feishu.report.autoTime': { reader: text, fallback: '', isAccount: true },
  /** Agents report to us by entries in their own configuration. */
  'term.sense.cliHooks': { reader: offIfFalse, fallback: true, isAccount: true },

  'cloud.auth.token': { reader: text, fallback: '', pages: 'never' },
  'cloud.auth.user': { reader: text, fallback: '', pages: 'read' },
  /** The time of the account's copy that this computer knows, and whose copy that is. */
  'account.syncedAt': { reader: number, fallback: 0, pages: 'read' },
  'account.syncedUser': { reader: text, fallback: '', pages: 'read' },
  /** Names of account settings that were chosen on this computer and haven't reached the cloud yet. */
  'account.unsent': { reader: text, fallback: '', pages: 'read' },
  'presets.deviceLocal.migrated': { reader: text, fallback: '', pages: 'read' },
  'projects.derived.migrated': { reader: text, fallback: '', pages: 'read' },
} as const satisfies Readonly<Record<string, Setting>>

export type SettingName = keyof typeof settingTable
export type SettingValue<Name extends SettingName> = ReadBy<(typeof settingTable)[Name]['reader']>

export const accountSettings = (Object.keys(settingTable) as SettingName[]).filter((name) => settingOf(name)?.isAccount)

/** Nothing for a name that isn't in the table; pages may send any. */
export function settingOf(name: string): Setting | undefined {
  return Object.hasOwn(settingTable, name) ? settingTable[name as SettingName] : undefined
}

/** undefined for a text that means nothing. */
export function readSetting<Name extends SettingName>(name: Name, stored: unknown): SettingValue<Name> | undefined {
  return read<Reader>(settingTable[name].reader, stored) as SettingValue<Name> | undefined
}

export function settingValue<Name extends SettingName>(name: Name, stored: unknown): SettingValue<Name> {
  return readSetting(name, stored || undefined) ?? (settingTable[name].fallback as SettingValue<Name>)
}

/** How a value is stored. */
export function settingText(value: unknown): string {
  return value === null || value === undefined ? '' : String(value)
}

/** The settings that make up the look of every window. */
export const THEME_STORAGE_KEYS = { themeId: 'ui.theme', bgImage: 'ui.bgImage', bgFrost: 'ui.bgFrost' } as const

/** A change of looks; carries only the fields that changed. */
export const uiThemePatch = record({
  themeId: maybe(text),
  /** null: no wallpaper. */
  bgImage: maybe(orNull(text)),
  bgFrost: maybe(amount),
})
export type UiThemePatch = ReadBy<typeof uiThemePatch>

export interface SettingChange {
  readonly key: string
  /** Missing where it is long: then `getSetting` has it. */
  readonly value?: unknown
}
