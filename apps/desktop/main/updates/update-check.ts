import { appVersionRecord, compareVersions, read, type UpdateCheckResult } from '@kelvaron/shared'
import { netErrText } from '../cloud/cloud-auth.ts'
import { type CloudAccess, cloudUrl } from '../cloud/cloud-request.ts'
import type { Host } from '../host/host.ts'
import { logOf } from '../kit/log.ts'
import { appendLogLine, timed } from '../kit/log-file.ts'

const log = logOf('Update')

const CHECK_TIMEOUT_MS = 8000
/** A few lines for each check that failed. */
const LOG_LIMIT = 256 * 1024

interface UpdateCheckDeps {
  readonly access: CloudAccess
  readonly getServiceToken: () => string
  readonly host: Pick<Host, 'fetch' | 'capabilities'>
  readonly currentVersion: () => string
  /** Says why a check failed: to the user that looks like the absence of an update. */
  readonly logFile: string
}

/** Whether there is a newer Pelora than this one. */
export class UpdateCheck {
  readonly #deps: UpdateCheckDeps

  constructor(deps: UpdateCheckDeps) {
    this.#deps = deps
  }

  async checkUpdate(): Promise<UpdateCheckResult> {
    const { access, getServiceToken } = this.#deps
    const current = this.#deps.currentVersion()
    const nothing = { current, latest: null, updateAvailable: false, force: false }
    const say = (message: string) => {
      log.info(message)
      appendLogLine(this.#deps.logFile, timed(`v${current} ${message}`), LOG_LIMIT)
    }
    try {
      const url = cloudUrl(access.getCloudApiBase(), '/api/v1/app-versions/latest?platform=desktop')
      const token = access.getEffectiveToken()
      let response = await this.#ask(url, token, say)
      if ([401, 403].includes(response.status) && token !== getServiceToken()) {
        // versions are for everybody: a login that has run out must not hide them
        say(`用户 token 被拒 HTTP ${response.status}，回退静态 token 重试`)
        await response.body?.cancel()
        response = await this.#ask(url, getServiceToken(), say)
      }
      if (!response.ok) {
        await response.body?.cancel()
        // before the first login the cloud may want to know who asks
        if (token || response.status !== 401) say(`检查失败 HTTP ${response.status}`)
        return { ...nothing, error: `HTTP ${response.status}` }
      }
      const latest = read(appVersionRecord, await response.json())
      if (!latest) {
        say('云端没有桌面端版本记录（version 为空）')
        return nothing
      }
      const isNewer = compareVersions(latest.version, current) > 0
      // nobody is forced into what can't be installed here
      return {
        current,
        latest,
        updateAvailable: isNewer,
        force: latest.force && this.#deps.host.capabilities.installers,
      }
    } catch (error) {
      const reason = netErrText(error)
      say(`检查异常 ${reason}`)
      return { ...nothing, error: reason }
    }
  }

  async #ask(url: string, token: string, say: (message: string) => void): Promise<Response> {
    const init = () => ({
      headers: { Authorization: `Bearer ${token}` },
      signal: AbortSignal.timeout(CHECK_TIMEOUT_MS),
    })
    try {
      return await fetch(url, init())
    } catch (error) {
      say(`${netErrText(error)}，改用系统网络重试`)
      // unlike ours, the system's network may take the token along to another server
      return await this.#deps.host.fetch(url, { ...init(), redirect: 'error' })
    }
  }
}
