/*
 * Holds the rules for publishing a release, apart from any page. A draft is filled from the picked
 * file, then judged against the published releases: blockingWarning names what stands against it,
 * and isComplete says whether enough is there. Both read the code through codeOf, so a suggested
 * code is judged just like a typed one. Nothing here keeps state or changes its input.
 */
import { type AppPlatform, type AppVersionRecord, clockText, compareVersions, dayKeyOf } from '@kelvaron/shared'

/** They raise the version, and build what an installer is packed from. */
const VERSION_COMMAND = 'npm version patch -w apps/desktop'
const INSTALLER_COMMAND = 'npm run build'

export const PLATFORMS = {
  desktop: { name: '桌面版', icon: 'desktop', about: 'Windows 安装包（.exe）', exampleVersion: '0.2.0' },
  android: { name: '手机版', icon: 'phone', about: 'Android 安装包（.apk）', exampleVersion: '1.0.41' },
} as const

export function releaseName({ platform, version }: Pick<AppVersionRecord, 'platform' | 'version'>): string {
  return `${PLATFORMS[platform].name} v${version}`
}

export function sizeText(bytes: number): string {
  if (!bytes) return '—'
  return bytes > 1_048_576 ? `${(bytes / 1_048_576).toFixed(1)} MB` : `${Math.round(bytes / 1024)} KB`
}

/** The cloud sends milliseconds or a date as text. */
export function timeText(createdAt: unknown): string {
  // Other types give no date at all. Text that can't be parsed gives a date whose time is NaN, and
  // 0 is turned down below for being falsy, so all of these end as a dash.
  const date = typeof createdAt === 'number' || typeof createdAt === 'string' ? new Date(createdAt) : undefined
  return createdAt && date && !Number.isNaN(date.getTime()) ? `${dayKeyOf(date)} ${clockText(date)}` : '—'
}

interface PickedFile {
  readonly path: string
  readonly name: string
  readonly size: number
}

/** What is to be published. */
export interface ReleaseDraft {
  readonly platform: AppPlatform
  readonly version: string
  /** undefined: the suggested one. */
  readonly versionCode: string | undefined
  readonly force: boolean
  readonly notes: string
  readonly file: PickedFile | undefined
}

export const NEW_RELEASE: ReleaseDraft = {
  platform: 'desktop',
  version: '',
  versionCode: undefined,
  force: false,
  notes: '',
  file: undefined,
}

export function withFile(draft: ReleaseDraft, file: PickedFile): ReleaseDraft {
  // Takes the digits right after "code" in either case: Pelora-1.0.42-CODE43.exe gives 43. A code
  // in the name replaces a typed one, while the version in the name only fills a field that is
  // still blank.
  const code = /code(\d+)/i.exec(file.name)?.[1]
  return {
    ...draft,
    file,
    version: draft.version.trim() ? draft.version : (versionIn(file.name) ?? draft.version),
    versionCode: code ?? draft.versionCode,
  }
}

export function codeOf({ platform, versionCode }: ReleaseDraft, releases: readonly AppVersionRecord[]): string {
  // Only undefined asks for the suggestion; an emptied field stays empty, so that it can be typed
  // anew. The suggestion is one above the platform's highest code, or 1 for its first release.
  return versionCode ?? String(highestCode(latestOf(platform, releases)) + 1)
}

/** Why clients would not take this version, or would be offered it for ever; the first reason that applies. */
export function blockingWarning(
  draft: ReleaseDraft,
  releases: readonly AppVersionRecord[],
  runningVersion: string,
): string {
  const version = draft.version.trim()
  const code = codeOf(draft, releases)
  const latest = latestOf(draft.platform, releases)
  // Without a file, or without a version in its name, there is nothing to compare. The texts must
  // be equal: 1.0 in the name doesn't match a typed 1.0.0.
  const fileVersion = draft.file && versionIn(draft.file.name)
  if (fileVersion && version && fileVersion !== version) {
    return `安装包文件名里的版本是 v${fileVersion}，与填写的 v${version} 不一致——包必须先按新版本号打好（桌面端：${VERSION_COMMAND} && ${INSTALLER_COMMAND}），否则客户端装完仍会提示更新（死循环）`
  }
  // Text that isn't a whole number passes here, and isComplete turns it down. A suggested code
  // can't fail, being above the highest one.
  if (isCode(code) && Number(code) <= highestCode(latest)) {
    return `versionCode ${code} 不大于该平台已发布的最大值 ${highestCode(latest)}——相同/更小无法覆盖安装，请递增（打包用 ${VERSION_COMMAND} 自动算）`
  }
  // Only the desktop is compared by version. Below two numbers, as in "0", the user is probably
  // still typing and gets no warning.
  if (draft.platform !== 'desktop' || !/^\d+\.\d+/.test(version)) return ''
  if (latest && !isAbove(version, latest.version)) {
    return `桌面端按版本号比较：v${version} 不大于已发布最新 v${latest.version}，客户端不会收到这次更新`
  }
  // Differs from the check above when the running app is ahead of the cloud: with 0.2.0 published
  // and 0.3.0 running, 0.2.1 passes there and stops here.
  if (runningVersion && !isAbove(version, runningVersion)) {
    return `版本 v${version} 不大于当前应用 v${runningVersion}——客户端装完仍会被提示更新（死循环），请先用 ${VERSION_COMMAND} 提版本再打包`
  }
  return ''
}

/**
 * Tells only whether the fields are filled. A complete draft can still have a blockingWarning, so
 * one doesn't replace the other.
 */
export function isComplete(draft: ReleaseDraft, releases: readonly AppVersionRecord[]): boolean {
  return draft.file !== undefined && draft.version.trim() !== '' && isCode(codeOf(draft, releases))
}

function versionIn(fileName: string): string | undefined {
  return /\d+\.\d+(\.\d+)?/.exec(fileName)?.[0]
}

function isCode(text: string): boolean {
  return /^\d+$/.test(text)
}

function latestOf(platform: AppPlatform, releases: readonly AppVersionRecord[]): AppVersionRecord | undefined {
  // The latest is the one with the highest code, whatever its version says or where it stands in
  // the list. Of two equal codes the earlier entry stays.
  return releases
    .filter((release) => release.platform === platform)
    .reduce<AppVersionRecord | undefined>(
      (best, release) => (best && best.versionCode >= release.versionCode ? best : release),
      undefined,
    )
}

function highestCode(latest: AppVersionRecord | undefined): number {
  return latest?.versionCode ?? 0
}

/** Releases are told apart by their first three numbers. */
function isAbove(a: string, b: string): boolean {
  const firstThree = (version: string) => version.split('.').slice(0, 3).join('.')
  return compareVersions(firstThree(a), firstThree(b)) > 0
}
