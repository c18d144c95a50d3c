import type { DeployBackup, DeployRunEnd } from '@kelvaron/shared'
import { logOf } from '../../kit/log.ts'
import { typedFolder } from '../../kit/typed-folder.ts'
import type { DeployLlm } from '../advice/llm.ts'
import type { DeployTrace } from '../remote/deploy-trace.ts'
import type { OpenTransport } from '../remote/transport.ts'
import { RunStamps } from './commands.ts'
import { publish } from './publish.ts'
import { restart } from './restart.ts'
import { rollback } from './rollback.ts'
import type { RollbackVersion, RunOrder } from './run-order.ts'
import { RunEnd, RunReport, type RunTools } from './run-tools.ts'

const log = logOf('DeployRunner')

/** Tells the generations of the engine apart in the trace. */
const ENGINE_VERSION = 'v12-20261231'

/** The three kinds of runs. */
export class DeployRunner {
  readonly #openTransport: OpenTransport
  readonly #llm: DeployLlm
  readonly #trace: DeployTrace
  readonly #stamps = new RunStamps()

  constructor(deps: {
    readonly openTransport: OpenTransport
    readonly llm: DeployLlm
    readonly trace: DeployTrace
  }) {
    this.#openTransport = deps.openTransport
    this.#llm = deps.llm
    this.#trace = deps.trace
  }

  deployExecute(order: RunOrder): Promise<DeployRunEnd> {
    const { target, server } = order
    this.#trace(`===== deploy start engine=${ENGINE_VERSION} target=${target.name} server=${server.host} =====`)
    return this.#conduct(order, publish)
  }

  deployRollback(order: RunOrder, version: RollbackVersion): Promise<DeployRunEnd> {
    const to = `${version.id} restores=${version.restores.length}`
    this.#trace(`===== rollback start engine=${ENGINE_VERSION} target=${order.target.name} to=${to} =====`)
    return this.#conduct(order, (tools) => rollback(tools, version))
  }

  deployRestartExecute(order: RunOrder): Promise<DeployRunEnd> {
    const { target, server } = order
    this.#trace(`===== restart start engine=${ENGINE_VERSION} target=${target.name} server=${server.host} =====`)
    return this.#conduct(order, restart)
  }

  async #conduct(
    { target: given, interruption, ...order }: RunOrder,
    work: (tools: RunTools) => Promise<DeployBackup | undefined>,
  ): Promise<DeployRunEnd> {
    // the one place that reads it as it was typed
    const target = { ...given, localArtifactDir: typedFolder(given.localArtifactDir ?? '') }
    const { run, server } = order
    const report = new RunReport(run, this.#stamps.next(Date.now()))
    try {
      const transport = this.#openTransport(run, server)
      const backup = await work({ ...order, target, report, transport, llm: this.#llm })
      const { warnings } = report
      const result = {
        ok: true,
        ...(warnings.length > 0 && { warnings }),
        ...(backup && { backup }),
        ...foundBy(report),
      }
      run.emit({ type: 'done', ...result })
      return result
    } catch (error) {
      report.failOpenStep()
      // anything else is a fault of this program, and the gate tells of it
      if (!(error instanceof RunEnd)) throw error
      if (error.cause) log.error('publish broke down:', error.cause)
      const { backup, isBackupGone } = error
      // a stop also answers the question that was open
      const { aborted, reason } = run.signal
      const message = aborted ? interruption(reason) : error.message
      const goesOn = report.goesOn ? `。这条命令可能还在服务器上执行，也可能已执行完：${report.goesOn}` : ''
      const end = { error: message + goesOn, ...(backup && { backup }), ...(isBackupGone && { isBackupGone }) }
      const result = { ok: false, ...end, ...foundBy(report) }
      run.emit({ type: 'done', ...result })
      return result
    }
  }
}

const foundBy = ({ removed, replaced }: RunReport) => ({
  ...(removed.length > 0 && { removed }),
  ...(replaced && { replaced }),
})
