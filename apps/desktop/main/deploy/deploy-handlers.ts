import { readFileSync } from 'node:fs'
import { type DeployRunEnd, inWrittenOrder, messageOf, type RemoteDirListing } from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import type { HostDialogs } from '../host/host.ts'
import { atomicWrite } from '../kit/atomic-write.ts'
import { faultText } from '../kit/fault-text.ts'
import { inTime } from '../kit/in-time.ts'
import { parseFault } from '../kit/json.ts'
import { typedFolder } from '../kit/typed-folder.ts'
import type { DeployLlm } from './advice/llm.ts'
import type { DeployCloud } from './deploy-cloud.ts'
import type { LocalDeployState } from './deploy-local-state.ts'
import type { DeployRuns, Launch } from './deploy-runs.ts'
import { detectProjectProfile } from './project/project.ts'
import type { RemoteFolderBrowser } from './remote/remote-fs.ts'
import type { RunNotice } from './run-notice.ts'
import type { DeployRunRecord } from './run-record.ts'

/** A plan is reviewed without the server rather than late. */
const REVIEW_LISTING_MS = 6000
const CONFIG_FILE = [{ name: 'Pelora发布配置', extensions: ['json'] }]

export function deployHandlers(deps: {
  readonly dialogs: HostDialogs
  readonly state: LocalDeployState
  readonly cloud: DeployCloud
  readonly llm: DeployLlm
  readonly runs: DeployRuns
  readonly folders: Pick<RemoteFolderBrowser, 'sshListRemoteDir' | 'sshMkdirRemote'>
  readonly notice: RunNotice
  /** Runs that the last crash has cut off. */
  readonly cutOff: readonly DeployRunRecord[]
}): Handlers<'deploy'> {
  const { dialogs, state, cloud, llm, runs, folders, notice } = deps
  let untold = deps.cutOff
  return {
    deployLocalStateGet: () => state.getLocalDeployState(),
    deployLocalStatePut: (next) => ({ ok: state.setLocalDeployState(next) }),
    deployStateGet: () => cloud.deployStateGet(),
    deployStateGetLegacy: () => cloud.deployStateGetLegacy(),
    deployStatePut: (next) => cloud.deployStatePut(next),

    deployExecute: async ({ target, server }, from) => {
      const launch = runs.launchDeployRun(from, target, server, 'desktop')
      const result = await resultOf(launch)
      if (launch.ok) notice.published(target, server, result)
      return result
    },
    deployRollback: ({ target, server, version }, from) =>
      resultOf(runs.launchDeployRollback(from, target, server, version)),
    deployRestart: ({ target, server }, from) => resultOf(runs.launchDeployRestart(from, target, server)),
    deployAnswer: (qid, action, input) => ({ ok: runs.deployAnswer(qid, { action, input }) }),
    deployAbort: (targetId) => {
      runs.stop(targetId || undefined)
      return { ok: true }
    },
    deployRunningGet: (known) => {
      // whoever opens the page is there to hear of it
      for (const run of untold) notice.cutOff(run)
      untold = []
      return runs.retellRuns(known)
    },
    deployActiveGet: () => ({ count: runs.getActiveDeployRunCount(), changed: false }),

    deployProjectProfile: (folder) => detectProjectProfile(typedFolder(folder)),
    deployReviewPlan: async ({ plan, projectDir, buildCmd, server, dir = '', trusted }) => {
      const folder = dir.trim()
      const asked = server?.host && folder ? folders.sshListRemoteDir(server, folder).catch(() => undefined) : undefined
      const listing = asked && (await inTime(asked, REVIEW_LISTING_MS))
      const review = {
        projectDir: projectDir && typedFolder(projectDir),
        buildCmd: buildCmd?.trim(),
        ...(listing?.ok && { serverListing: namesIn(listing).join('\n'), serverDir: listing.path || folder }),
        trusted,
      }
      let why = ''
      const items = await llm.reviewPlanByLLM(plan, review, (words) => {
        why = words
      })
      if (why) return { items: [], why }
      return items ? { items } : null
    },
    deploySuggestRestart: async ({ server, dir }) => {
      if (!server.host) return { ok: false, error: '缺少服务器信息' }
      const folder = dir.trim()
      const listing = await folders.sshListRemoteDir(server, folder)
      if (!listing.ok) return { ok: false, error: listing.error || '读取服务器目录失败' }
      let why = '没有配置语言模型，或看不出重启方式'
      const place = {
        host: server.host,
        user: server.user,
        dir: listing.path || folder || '~',
        files: namesIn(listing),
      }
      const suggestion = await llm.suggestRestartCmd(place, (words) => {
        why = words
      })
      if (!suggestion) return { ok: false, error: why }
      return { ok: true, ...suggestion }
    },
    deploySshListDir: async ({ server, path }) => {
      if (!server.host) return { ok: false, error: '缺少服务器信息（host）' }
      return folders.sshListRemoteDir(server, path)
    },
    deploySshMkdir: async ({ server, path, name }) => {
      if (!server.host) return { ok: false, error: '缺少服务器信息（host）' }
      return folders.sshMkdirRemote(server, path, name)
    },

    deployExportFile: async (text, defaultPath, from) => {
      const path = await dialogs.saveFile(from, { title: '导出发布配置', defaultPath, filters: CONFIG_FILE })
      if (!path) return { ok: false, canceled: true }
      try {
        atomicWrite(path, text)
        return { ok: true, path }
      } catch (error) {
        return { ok: false, error: faultText(error) || '写入失败' }
      }
    },
    deployImportFile: async (from) => {
      const path = await dialogs.openFile(from, { title: '导入发布配置', filters: CONFIG_FILE })
      if (!path) return { ok: false, canceled: true }
      try {
        // the commands are somebody else's, and have to read as they will be run
        const asWritten = (_: string, value: unknown) => (typeof value === 'string' ? inWrittenOrder(value) : value)
        return { ok: true, json: JSON.parse(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''), asWritten) }
      } catch (error) {
        const isUnreadable = !(error instanceof SyntaxError)
        return { ok: false, error: isUnreadable ? faultText(error) : `文件不是有效的 JSON：${parseFault(error)}` }
      }
    },
  }
}

async function resultOf(launch: Launch): Promise<DeployRunEnd> {
  if (!launch.ok) return launch
  try {
    return await launch.outcome
  } catch (error) {
    return { ok: false, error: messageOf(error) || '执行异常' }
  }
}

function namesIn({ entries = [] }: RemoteDirListing): string[] {
  return entries.map(({ name, dir }) => (dir ? `${name}/` : name))
}
