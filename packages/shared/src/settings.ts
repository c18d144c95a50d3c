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

/** The usual value has to be one that the text can mean. */
function setting<Some extends Reader, const More extends Omit<Setting, 'reader' | 'fallback'>>(
  reader: Some,
  fallback: ReadBy<Some>,
  more?: More,
) {
  return { reader, fallback, ...more } as { readonly reader: Some; readonly fallback: ReadBy<Some> } & Setting
}

/** Every setting there is. They are stored as texts, and pages get texts; `settingValue` says what a text means. */
const settingTable = {
  'ui.closeBehavior': setting(oneOf('minimize', 'quit'), 'minimize'),
  /** The task window is minimised and hidden together with the main window. */
  'ui.taskqFollowMain': setting(onIfTrue, false),
  'ui.showFloatingPet': setting(offIfFalse, true),
  'ui.petKind': setting(oneOf('qiuqiu', 'yunbao', 'liangliang'), 'qiuqiu'),
  'ui.theme': setting(oneOf('dark', 'light', 'paper', 'cyber'), 'dark', { isAccount: true }),
  /** The wallpaper's address; empty for none. */
  'ui.bgImage': setting(text, ''),
  /** 0 shows the wallpaper as it is, 100 veils it fully. */
  'ui.bgFrost': setting(number, 100),
  /** The wallpapers to choose from, as JSON. */
  'ui.bgImageList': setting(text, ''),
  /** The version that the user doesn't want to hear of again. */
  'update:skipped': setting(text, ''),
  'update:lastCheck': setting(number, 0),
  'feishu.report.enabled': setting(offIfFalse, true, { isAccount: true }),
  /** Who wants no record of his work, joined by blanks: it may go on here while somebody else is logged in. */
  'feishu.report.offFor': setting(text, '', { pages: 'never' }),
  /** `HH:MM`; empty: never by itself. */
  'feishu.report.autoTime': setting(text, '', { isAccount: true }),
  /** Agents report to us by entries in their own configuration. */
  'term.sense.cliHooks': setting(offIfFalse, true, { isAccount: true }),

  'cloud.auth.token': setting(text, '', { pages: 'never' }),
  'cloud.auth.user': setting(text, '', { pages: 'read' }),
  /** The time of the account's copy that this computer knows, and whose copy that is. */
  'account.syncedAt': setting(number, 0, { pages: 'read' }),
  'account.syncedUser': setting(text, '', { pages: 'read' }),
  /** Account settings that were chosen on this computer and haven't reached the cloud yet, by user, as JSON. */
  'account.unsent': setting(text, '', { pages: 'never' }),
  'presets.deviceLocal.migrated': setting(text, '', { pages: 'read' }),
  'projects.derived.migrated': setting(text, '', { pages: 'read' }),
} as const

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

type Storable = string | number | boolean | null | undefined

/** Anything else would come back as another value. */
export function isStorable(value: unknown): value is Storable {
  return value === null || ['undefined', 'string', 'number', 'boolean'].includes(typeof value)
}

/** How a value is stored. */
export function settingText(value: Storable): string {
  return String(value ?? '')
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
  readonly value?: string
}
