import {
  amountOrZero,
  anything,
  filledText,
  flag,
  maybe,
  oneOf,
  openRecord,
  otherwise,
  type ReadBy,
  record,
  text,
  textOrEmpty,
} from './readers.ts'

export const appPlatform = oneOf('desktop', 'android')
export type AppPlatform = ReadBy<typeof appPlatform>

/** One published version, as the cloud keeps it. */
export const appVersionRecord = openRecord({
  id: textOrEmpty,
  /** `x.y.z`. */
  version: filledText,
  versionCode: amountOrZero,
  platform: otherwise(appPlatform, 'desktop'),
  /** It can't be skipped. */
  force: otherwise(flag, false),
  notes: maybe(text),
  fileName: textOrEmpty,
  fileSize: amountOrZero,
  /** Below the cloud's address. */
  downloadUrl: maybe(text),
  /** In hexadecimal digits. */
  sha256: textOrEmpty,
  createdAt: maybe(anything),
  createdBy: maybe(text),
})
export type AppVersionRecord = ReadBy<typeof appVersionRecord>

export interface UpdateCheckResult {
  readonly current: string
  readonly latest: AppVersionRecord | null
  readonly updateAvailable: boolean
  readonly force: boolean
  readonly error?: string
}

export const versionPatch = record({ force: maybe(flag), notes: maybe(text) })

/** A package on its way to the cloud. */
export const versionUpload = record({
  filePath: filledText,
  platform: appPlatform,
  version: text,
  versionCode: amountOrZero,
  force: otherwise(flag, false),
  notes: maybe(text),
})
export type VersionUpload = ReadBy<typeof versionUpload>

/** Above 0 when `a` is the newer one. Only the leading digits of each part count, and a missing part is 0. */
export function compareVersions(a: string, b: string): number {
  const numbers = (version: string) => version.split('.').map((part) => Number.parseInt(part, 10) || 0)
  const [left, right] = [numbers(a), numbers(b)]
  for (let place = 0; place < Math.max(left.length, right.length); place++) {
    const difference = (left[place] ?? 0) - (right[place] ?? 0)
    if (difference !== 0) return Math.sign(difference)
  }
  return 0
}
