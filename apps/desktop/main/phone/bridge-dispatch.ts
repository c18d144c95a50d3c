import {
  amount,
  CLI_KINDS,
  type CliKind,
  filledText,
  flag,
  listOf,
  maybe,
  otherwise,
  record,
  type TaskQueueState,
  taskInput,
  taskPatch,
  text,
  textOrEmpty,
} from '@kelvaron/shared'
import { type AttachmentStore, phonePictureRequest } from '../attachments/attachment-store.ts'
import type { ProjectStore } from '../plans/project-store.ts'
import { toPublicView } from '../providers/cli-provider-store.ts'
import type { Providers } from '../providers/open-providers.ts'
import type { BridgeClient } from '../relay/bridge-client.ts'
import { withOwnFiles } from '../tasks/task-handlers.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import { slimTaskStateForBridge } from '../tasks/task-state-delivery.ts'
import type { TermPresetStore } from '../terminals/term-preset-store.ts'
import type { DevServerDetect } from './dev-server-detect.ts'
import { type PreviewProxy, pageRequest } from './preview-proxy.ts'

const nothing = record({})
const ofQueue = record({ sessionId: textOrEmpty })
const ofTask = record({ sessionId: textOrEmpty, taskId: textOrEmpty })
const ofPort = record({ port: otherwise(amount, 0) })

export interface PhoneRequestDeps {
  readonly queue: TaskQueue
  readonly attachments: AttachmentStore
  readonly presets: Pick<TermPresetStore, 'termPresetGroupsGet'>
  readonly projects: Pick<ProjectStore, 'projectList'>
  readonly providers: Pick<Providers, 'store' | 'providerSwitch' | 'localConfigs' | 'resolveLiveProviderId'>
  readonly ports: DevServerDetect
  readonly preview: PreviewProxy
}

/** What the phone may ask for beside terminals and deployments. Each request is one operation of the room that knows about it. */
export function serveRequests(relay: Pick<BridgeClient, 'onRequest'>, deps: PhoneRequestDeps): void {
  serveTasks(relay, deps)
  serveProviders(relay, deps)
  const { attachments, presets, projects, ports, preview } = deps

  const picture = record({ base64: filledText, mimeType: otherwise(filledText, 'image/jpeg'), name: maybe(text) })
  relay.onRequest('attach:save', picture, (request) => attachments.saveAttachmentLocally(request))
  relay.onRequest('attach:read', phonePictureRequest, (request) => attachments.readAttachmentForMobile(request))

  const serverTime = () => new Date().toISOString()
  relay.onRequest('preset:list', nothing, () => ({ groups: presets.termPresetGroupsGet(), serverTime: serverTime() }))
  relay.onRequest('project:list', nothing, () => ({ projects: projects.projectList(), serverTime: serverTime() }))

  relay.onRequest('web:addPort', ofPort, ({ port }) => ports.addManualPort(port))
  relay.onRequest('web:removePort', ofPort, ({ port }) => ports.removeManualPort(port))
  relay.onRequest('web:proxy', pageRequest, (request) => preview.handleWebProxy(request))

  relay.onRequest('agent:chat', nothing, () => ({ ok: false, error: '手机对话功能已下线，请在电脑端操作' }))
}

function serveTasks(relay: Pick<BridgeClient, 'onRequest'>, { queue, attachments }: PhoneRequestDeps): void {
  const pathOf = (url: string) => attachments.taskFileOf(url)

  /** Any id would get a queue of its own, and keep it. */
  const known = (sessionId: string) => {
    if (queue.taskQueueSessionAlive(sessionId) || queue.taskQueuePeek(sessionId)) return sessionId
    throw new Error('终端不存在，请刷新后重试')
  }
  const onQueue = (method: string, change: (sessionId: string) => TaskQueueState) =>
    relay.onRequest(method, ofQueue, ({ sessionId }) => slimTaskStateForBridge(change(known(sessionId))))

  onQueue('task:list', (sessionId) => queue.taskQueueGet(sessionId))
  onQueue('task:start', (sessionId) => queue.taskQueueContinue(sessionId))
  onQueue('task:pauseQueue', (sessionId) => queue.taskQueuePause(sessionId))
  onQueue('task:resumeQueue', (sessionId) => queue.taskQueueResume(sessionId))
  onQueue('task:clear', (sessionId) => queue.taskQueueClearFinished(sessionId))

  const { title, detail, sourceFile, images, parts } = taskInput.entries
  const input = record({ title, detail, sourceFile, images, parts })
  relay.onRequest('task:add', record({ ...ofQueue.entries, ...input.entries }), ({ sessionId, ...task }) =>
    slimTaskStateForBridge(queue.taskQueueAdd(known(sessionId), withOwnFiles(task, pathOf))),
  )
  const several = record({ ...ofQueue.entries, items: otherwise(listOf(input), []) })
  relay.onRequest('task:addBulk', several, ({ sessionId, items }) => {
    const tasks = items.map((task) => withOwnFiles(task, pathOf))
    return slimTaskStateForBridge(queue.taskQueueAddBulk(known(sessionId), tasks))
  })
  const edited = record({ ...ofTask.entries, ...taskPatch.entries })
  relay.onRequest('task:update', edited, ({ sessionId, taskId, ...patch }) =>
    slimTaskStateForBridge(queue.taskQueueUpdate(known(sessionId), taskId, withOwnFiles(patch, pathOf))),
  )
  relay.onRequest('task:remove', ofTask, ({ sessionId, taskId }) =>
    slimTaskStateForBridge(queue.taskQueueRemove(known(sessionId), taskId)),
  )
  relay.onRequest('task:move', record({ ...ofTask.entries, delta: maybe(amount) }), ({ sessionId, taskId, delta }) =>
    slimTaskStateForBridge(queue.taskQueueMove(known(sessionId), taskId, delta === -1 ? -1 : 1)),
  )
  const paused = record({ ...ofTask.entries, paused: otherwise(flag, false) })
  relay.onRequest('task:setPaused', paused, ({ sessionId, taskId, paused }) =>
    slimTaskStateForBridge(queue.taskQueueSetPaused(known(sessionId), taskId, paused)),
  )
  const stopped = record({ ...ofQueue.entries, abortCurrent: otherwise(flag, false) })
  relay.onRequest('task:stop', stopped, ({ sessionId, abortCurrent }) =>
    slimTaskStateForBridge(queue.taskQueueStop(known(sessionId), abortCurrent)),
  )
  relay.onRequest('task:detail', ofTask, ({ sessionId, taskId }) => queue.taskQueueItemDetail(sessionId, taskId))
}

function serveProviders(relay: Pick<BridgeClient, 'onRequest'>, { providers }: PhoneRequestDeps): void {
  /** An agent's own files may be broken. */
  const liveId = (cli: CliKind) => {
    try {
      return providers.resolveLiveProviderId(cli)
    } catch {
      return null
    }
  }
  relay.onRequest('provider:list', nothing, () => ({
    providers: providers.store.providerList().map(toPublicView),
    liveProviderId: Object.fromEntries(CLI_KINDS.map((cli) => [cli, liveId(cli)])),
  }))
  relay.onRequest('provider:apply', record({ id: textOrEmpty, cli: textOrEmpty }), ({ id, cli }) => {
    if (!id && !cli) return { ok: false, detail: '关闭时必须指定 cli' }
    // a tap on the phone gives back what we have replaced; what else stands there is the user's, and only a page names it
    const isOff = !id && CLI_KINDS.some((kind) => kind === cli && !providers.store.readWriteState(kind))
    if (isOff) return { ok: true, detail: '当前没有激活的供应商', cli, status: 'off' }
    // an agent that it doesn't know, it refuses by name
    return providers.providerSwitch.applyProvider(id || null, { cli: cli as CliKind })
  })
}
