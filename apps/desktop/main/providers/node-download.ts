import { anything, listOf, type NodeDownloadInfo, otherwise, read, record, text } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import type { EnvReader } from '../kit/env-utils.ts'

const NODE_SITE = 'https://nodejs.org'
const DOWNLOAD_PAGE = '/zh-cn/download'
const INDEX_TIMEOUT_MS = 8000
/** Also for the page: a machine without network isn't to ask again each time. */
const FRESH_MS = 6 * 60 * 60_000
/** What the deployment's own copy is, unless it says otherwise. */
const MIRRORED_VERSION = 'v22.20.0'

interface NodeDownloadOptions {
  readonly readEnv: EnvReader
  readonly platform?: NodeJS.Platform
  readonly arch?: NodeJS.Architecture
  readonly site?: string
}

/** Which Node.js to offer where npm is missing. */
export class NodeDownload {
  readonly #options: Required<NodeDownloadOptions>
  #last: { readonly info: NodeDownloadInfo; readonly at: number } | undefined

  constructor(options: NodeDownloadOptions) {
    const { platform, arch } = process
    this.#options = { platform, arch, site: NODE_SITE, ...options }
  }

  async resolveNodeDownload(): Promise<NodeDownloadInfo> {
    if (!this.#last || steadyNow() - this.#last.at >= FRESH_MS) {
      this.#last = { info: await this.#resolve(), at: steadyNow() }
    }
    return this.#last.info
  }

  async #resolve(): Promise<NodeDownloadInfo> {
    const { site } = this.#options
    const version = await latestLongTermVersion(`${site}/dist/index.json`)
    const mirror = this.#mirror()
    if (version === undefined) return { url: site + DOWNLOAD_PAGE, source: 'download-page', ...mirror }
    const url = `${site}/dist/${version}/${this.#installerOf(version)}`
    return { url, source: 'lts-installer', version, ...mirror }
  }

  #installerOf(version: string): string {
    const { platform, arch } = this.#options
    const processor = arch === 'arm64' ? 'arm64' : 'x64'
    if (platform === 'win32') return `node-${version}-${processor}.msi`
    return platform === 'darwin' ? `node-${version}.pkg` : `node-${version}-linux-${processor}.tar.xz`
  }

  /** The copy is an installer for Windows. */
  #mirror(): Pick<NodeDownloadInfo, 'mirrorUrl' | 'mirrorVersion'> {
    const { platform, readEnv } = this.#options
    const mirrorUrl = platform === 'win32' ? readEnv(['NODE_INSTALLER_MIRROR']) : undefined
    return mirrorUrl ? { mirrorUrl, mirrorVersion: readEnv(['NODE_INSTALLER_MIRROR_VERSION']) ?? MIRRORED_VERSION } : {}
  }
}

const releases = listOf(record({ version: text, lts: otherwise(anything, false) }))

/** The newest comes first. `lts` is the release line's name, or false. */
async function latestLongTermVersion(url: string): Promise<string | undefined> {
  try {
    const response = await fetch(url, { signal: AbortSignal.timeout(INDEX_TIMEOUT_MS) })
    if (!response.ok) {
      await response.body?.cancel()
      return undefined
    }
    return read(releases, await response.json())?.find(({ lts }) => Boolean(lts))?.version
  } catch {
    // then there is the page
    return undefined
  }
}
