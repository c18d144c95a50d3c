import type { DeployServer, DeployTarget, DeployVersion } from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'
import { PageState } from '../base/page-state.ts'
import { showToast } from '../widgets/toasts.ts'
import { type DeployStore, loadDeployStore, saveDeployStore } from './deploy-store.ts'
import { noRunViews, type RunViews } from './run-views.ts'
import { testServerConnection } from './server-logins.ts'

interface CenterState extends DeployStore {
  /** Empty, or of a target that is gone: none. */
  readonly selectedId: string
  readonly views: RunViews
  readonly areDetailsShown: boolean
}

/** Logs may come faster than anybody reads; each drawing takes in what has come until then. */
const LOG_DRAWING_MS = 60

/** The deployment configuration of this computer, what is selected in it, and how its runs go. */
export class DeployCenter extends PageState<CenterState> {
  #drawing: ReturnType<typeof setTimeout> | undefined
  #isTold = false

  constructor() {
    const store = loadDeployStore()
    super({ ...store, selectedId: store.targets[0]?.id ?? '', views: noRunViews, areDetailsShown: true })
  }

  /**
   * Repairs made while loading are written down, and the main process gets its copy. After a crash that copy may be the
   * newer one.
   */
  async start(): Promise<void> {
    const kept = await callBridge('deployLocalStateGet')
    if (kept?.savedAt && kept.savedAt > (this.state().savedAt ?? 0)) {
      const selectedId = this.state().selectedId || (kept.targets[0]?.id ?? '')
      this.put({ ...kept, selectedId })
    }
    const unread = Object.values(this.state().unread ?? {}).flat().length
    if (unread > 0) showToast(`发布配置和版本里有 ${unread} 条读不出来，已原样保留；更新 Pelora 后会再读一次`, 'bad')
    this.#save()
    this.#mirror()
    this.draw()
  }

  dispose(): void {
    clearTimeout(this.#drawing)
  }

  change(fields: Partial<CenterState>): void {
    const isConfigured = fields.servers !== undefined || fields.targets !== undefined
    this.put({ ...fields, ...(isConfigured && { savedAt: Date.now() }) })
    if (isConfigured || fields.versions) this.#save()
    if (isConfigured) this.#mirror()
    this.draw()
  }

  changeViews(change: (views: RunViews) => RunViews): void {
    this.change({ views: change(this.state().views) })
  }

  /** For the lines of logs, which are many. */
  changeLogs(change: (views: RunViews) => RunViews): void {
    this.put({ views: change(this.state().views) })
    this.#drawing ??= setTimeout(() => this.draw(), LOG_DRAWING_MS)
  }

  target(id: string): DeployTarget | undefined {
    return this.state().targets.find((target) => target.id === id)
  }

  serverOf(target: DeployTarget | undefined): DeployServer | undefined {
    return this.state().servers.find((server) => server.id === target?.serverId)
  }

  readonly saveServer = (server: DeployServer): void => {
    this.change({ servers: withEntry(this.state().servers, { ...server, updatedAt: Date.now() }) })
  }

  readonly deleteServer = ({ id }: DeployServer): void => {
    this.change({
      servers: this.state().servers.filter((server) => server.id !== id),
      targets: this.state().targets.map((target) => (target.serverId === id ? { ...target, serverId: '' } : target)),
    })
  }

  readonly testServer = async (server: DeployServer): Promise<void> => {
    const lastTest = await testServerConnection(server)
    this.change({
      servers: this.state().servers.map((other) => (other.id === server.id ? { ...other, lastTest } : other)),
    })
  }

  saveTarget(target: DeployTarget): void {
    const saved = { ...target, updatedAt: Date.now() }
    this.change({ targets: withEntry(this.state().targets, saved), selectedId: saved.id })
  }

  deleteTarget({ id }: DeployTarget): void {
    const { targets, versions, selectedId } = this.state()
    this.change({
      targets: targets.filter((target) => target.id !== id),
      versions: versions.filter((version) => version.targetId !== id),
      selectedId: selectedId === id ? '' : selectedId,
    })
  }

  changeVersions(change: (versions: readonly DeployVersion[]) => readonly DeployVersion[]): void {
    const versions = change(this.state().versions)
    if (versions !== this.state().versions) this.change({ versions })
  }

  #save(): void {
    const versions = saveDeployStore(this.state())
    if (versions) this.put({ versions })
    else if (!this.#isTold) showToast('本机存储已满，发布配置没能保存；请清理后再改一次', 'bad')
    this.#isTold = !versions
  }

  #mirror(): void {
    const { servers, targets, savedAt } = this.state()
    void callBridge('deployLocalStatePut', { servers, targets, ...(savedAt !== undefined && { savedAt }) })
  }

  protected override draw(): void {
    clearTimeout(this.#drawing)
    this.#drawing = undefined
    super.draw()
  }
}

function withEntry<Entry extends { readonly id: string }>(entries: readonly Entry[], entry: Entry): Entry[] {
  const at = entries.findIndex(({ id }) => id === entry.id)
  return at < 0 ? [...entries, entry] : entries.with(at, entry)
}
