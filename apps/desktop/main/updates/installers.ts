import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type AnswerOf, type AppVersionRecord, DAY_MS, nameInPath } from '@kelvaron/shared'
import { netErrText } from '../cloud/cloud-auth.ts'
import { type CloudAccess, cloudUrl } from '../cloud/cloud-request.ts'
import type { Host } from '../host/host.ts'
import { faultText } from '../kit/fault-text.ts'
import { isMissing } from '../kit/own-file.ts'
import { fetchPackage, sha256Of, UNFINISHED } from './fetch-package.ts'

/** The page still shows that the installer starts. */
const QUIT_DELAY_MS = 800
/** An installer may run for a while after it has ended Pelora. */
const KEEP_INSTALLERS_MS = DAY_MS

const INSTALLER = new RegExp(`\\.exe(\\${UNFINISHED})?$`, 'i')

type Downloaded = AnswerOf<'updateDownload'>

interface InstallersDeps {
  readonly access: CloudAccess
  readonly host: Pick<Host, 'openPath' | 'capabilities'>
  readonly folder: string
  readonly requestQuit: () => void
}

interface Installer {
  readonly path: string
  readonly sha256: string
}

/** Fetches new versions of Pelora and starts their installers: only what is to the last bit what was published. */
export class Installers {
  readonly #deps: InstallersDeps
  /** Of the last download, once it was checked. */
  #ready: Installer | undefined
  #download: { readonly stop: AbortController; readonly ended: Promise<unknown> } | undefined
  #quitTimer: ReturnType<typeof setTimeout> | undefined

  constructor(deps: InstallersDeps) {
    this.#deps = deps
  }

  /** A page that was loaded afresh may ask again while the first download still runs: the later one holds. */
  async downloadUpdate(version: AppVersionRecord, onProgress: (pct: number) => void): Promise<Downloaded> {
    if (!this.#deps.host.capabilities.installers) {
      return { ok: false, error: '新版本只有 Windows 安装包，这台电脑请从源码更新' }
    }
    const before = this.#download
    const stop = new AbortController()
    before?.stop.abort()
    this.#ready = undefined
    const ended = (async () => {
      await before?.ended
      return this.#fetch(version, onProgress, stop.signal)
    })().catch((error: unknown) => ({ ok: false, error: netErrText(error) }))
    this.#download = { stop, ended }
    return ended
  }

  async installUpdate(path: string): Promise<AnswerOf<'updateInstall'>> {
    const { host, requestQuit } = this.#deps
    const ready = this.#ready
    if (path !== ready?.path) return { ok: false, error: '安装包不存在', isGone: true }
    try {
      // it may have lain there for days
      const sha256 = await sha256Of(path).catch((error) => {
        if (isMissing(error)) return ''
        throw error
      })
      if (sha256 !== ready.sha256) {
        this.#ready = undefined
        await rm(path, { force: true })
        return { ok: false, error: sha256 ? '安装包已被改动，请重新下载' : '安装包不存在', isGone: true }
      }
      const problem = await host.openPath(path)
      if (problem) return { ok: false, error: problem }
      this.#quitTimer = setTimeout(requestQuit, QUIT_DELAY_MS)
      return { ok: true }
    } catch (error) {
      return { ok: false, error: faultText(error) || '启动安装器失败' }
    }
  }

  /** Removes what earlier updates have left. */
  async cleanupUpdateCache(): Promise<void> {
    const oldest = Date.now() - KEEP_INSTALLERS_MS
    await this.#prune(async (file) => (await stat(file)).mtimeMs <= oldest)
  }

  dispose(): void {
    clearTimeout(this.#quitTimer)
    this.#download?.stop.abort()
  }

  async #fetch(version: AppVersionRecord, onProgress: (pct: number) => void, signal: AbortSignal): Promise<Downloaded> {
    const { access, folder } = this.#deps
    await this.#prune(async () => true)
    const published = version.sha256.trim().toLowerCase()
    if (!published) throw new Error('这个版本缺少校验码，不能安装。请联系发布者重新上传')
    const address = version.downloadUrl || `/api/v1/app-versions/${encodeURIComponent(version.id)}/download`
    const url = cloudUrl(access.getCloudApiBase(), address)
    const path = join(folder, installerName(version))

    await fetchPackage(access, {
      url,
      path,
      fileSize: version.fileSize,
      signal,
      onProgress,
      check: async (file) => {
        if ((await sha256Of(file)) !== published) throw new Error('安装包未通过校验，已删除，请重新下载')
      },
    })
    signal.throwIfAborted()
    this.#ready = { path, sha256: published }
    return { ok: true, path }
  }

  async #prune(isOld: (file: string) => Promise<boolean>): Promise<void> {
    const names = await readdir(this.#deps.folder).catch(() => [])
    for (const name of names.filter((candidate) => INSTALLER.test(candidate))) {
      const file = join(this.#deps.folder, name)
      try {
        if (await isOld(file)) await rm(file)
      } catch {
        // a running installer keeps its file; it goes the next time
      }
    }
  }
}

/** The name comes from the cloud: whatever it says, the file lies in our folder. */
export function installerName({ fileName, version }: Pick<AppVersionRecord, 'fileName' | 'version'>): string {
  const clean = (path: string) =>
    nameInPath(path)
      // what Windows takes for something else than a part of the name
      .replace(/[<>:"|?*\p{Cc}]/gu, '-')
      .replace(/[. ]+$/, '')
  return clean(fileName) || clean(`update-${version}.exe`)
}
