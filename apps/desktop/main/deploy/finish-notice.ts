import {
  cutText,
  type DeployResult,
  type DeployRunKind,
  type DeployServer,
  type DeployTarget,
  randomTail,
  type TaskDoneNotice,
} from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import type { DeployRunRecord } from './run-record.ts'

const log = logOf('Deploy')

const BODY_LENGTH = 200
const KINDS: Readonly<Record<DeployRunKind, string>> = { publish: '发布', restart: '重启', rollback: '回滚' }

/** Publishing takes minutes: its user is elsewhere when it ends. */
export class FinishNotice {
  readonly #showCard: (card: TaskDoneNotice) => void
  readonly #notify: (title: string, body: string) => void

  /** `notify` stands in where no card can be shown. */
  constructor(showCard: (card: TaskDoneNotice) => void, notify: (title: string, body: string) => void) {
    this.#showCard = showCard
    this.#notify = notify
  }

  published({ name }: DeployTarget, { host }: DeployServer, { ok, error, warnings = [] }: DeployResult): void {
    const hasWarnings = ok && warnings.length > 0
    const how = hasWarnings ? '⚠️ 已发布，但有问题' : ok ? '✅ 发布成功' : '❌ 发布失败'
    const done = `已发布到${host ? ` → ${host}` : '目标服务器'}`
    const text = hasWarnings ? warnings.join(' · ') : ok ? done : error || '未知错误'
    this.#show(`${how}：${name || '发布目标'}`, text, ok)
  }

  /** At the start after the one in which the run was cut off. */
  cutOff({ kind, targetName, error = '' }: DeployRunRecord): void {
    this.#show(`⚠️ ${KINDS[kind]}中断：${targetName}`, error, false)
  }

  #show(title: string, text: string, ok: boolean): void {
    const body = cutText(text, BODY_LENGTH)
    const id = `dp-${Date.now()}-${randomTail(5)}`
    try {
      this.#showCard({ id, title, body, nav: 'deploy', kind: ok ? 'done' : 'failed' })
    } catch (fault) {
      log.warn('应用内提示失败:', fault)
      this.#notify(title, body)
    }
  }
}
