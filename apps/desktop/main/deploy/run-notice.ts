import type { DeployRunEnd, DeployRunKind, DeployServer, DeployTarget, UserNotice } from '@kelvaron/shared'
import type { DeployRunRecord } from './run-record.ts'

const KINDS: Readonly<Record<DeployRunKind, string>> = { publish: '发布', restart: '重启', rollback: '回滚' }

/** Publishing takes minutes: its user is elsewhere when it ends, or stands still with a question. */
export class RunNotice {
  readonly #tell: (notice: UserNotice) => void

  constructor(tell: (notice: UserNotice) => void) {
    this.#tell = tell
  }

  published({ name }: DeployTarget, { host }: DeployServer, { ok, error, warnings = [] }: DeployRunEnd): void {
    const hasWarnings = ok && warnings.length > 0
    const how = hasWarnings ? '⚠️ 已发布，请留意' : ok ? '✅ 发布成功' : '❌ 发布失败'
    const done = `已发布到${host ? ` → ${host}` : '目标服务器'}`
    const text = hasWarnings ? warnings.join(' · ') : ok ? done : error || '未知错误'
    this.#show(`${how}：${name || '发布目标'}`, text, ok)
  }

  asks({ kind, targetName }: Pick<DeployRunRecord, 'kind' | 'targetName'>, question: string): void {
    const title = `${KINDS[kind]}停下来等你：${targetName}`
    this.#tell({ title, body: question, nav: 'deploy', kind: 'asking', stays: true })
  }

  /** At the start after the one in which the run was cut off. */
  cutOff({ kind, targetName, error = '' }: DeployRunRecord): void {
    this.#show(`⚠️ ${KINDS[kind]}中断：${targetName}`, error, false)
  }

  #show(title: string, body: string, ok: boolean): void {
    this.#tell({ title, body, nav: 'deploy', stays: true, ...(!ok && { kind: 'failed' }) })
  }
}
