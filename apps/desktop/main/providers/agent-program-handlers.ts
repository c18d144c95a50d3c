import { messageOf } from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import type { Host } from '../host/host.ts'
import type { AgentPrograms } from './cli-install.ts'
import type { NodeDownload } from './node-download.ts'

export function agentProgramHandlers(
  programs: AgentPrograms,
  download: NodeDownload,
  host: Pick<Host, 'openExternal'>,
): Handlers<'agentPrograms'> {
  return {
    async cliProviderRuntimes({ refresh } = {}) {
      try {
        const report = await programs.detectCliRuntimesAsync({ refresh })
        return { ...report, nodeDownload: report.npmAvailable ? null : await download.resolveNodeDownload() }
      } catch (error) {
        return { runtimes: [], npmAvailable: false, nodeDownload: null, error: messageOf(error) }
      }
    },
    /** No address ever comes from a page. */
    async cliProviderOpenNodeDownload({ mirror = false } = {}) {
      const { url: official, mirrorUrl } = await download.resolveNodeDownload()
      const url = (mirror && mirrorUrl) || official
      try {
        await host.openExternal(url)
        return { ok: true, url }
      } catch (error) {
        return { ok: false, url, error: messageOf(error) }
      }
    },
  }
}
