/*
 * Turns a terminal status into a dot, taking both its class and its spoken name from one table, as
 * the dot holds no text.
 */
import { classNames } from './class-names.ts'

const LOOKS = {
  starting: { mark: 'dot--busy', label: '正在启动' },
  busy: { mark: 'dot--busy', label: '执行中' },
  idle: { mark: 'dot--idle', label: '空闲' },
  asking: { mark: 'dot--wait', label: '等待确认' },
  ended: { mark: '', label: '已结束' },
  timeout: { mark: 'dot--fail', label: '闲置超时，已关闭' },
} as const

/**
 * Follows the table's keys, so a new row there is a valid status.
 */
export type TerminalStatus = keyof typeof LOOKS

export function StatusDot({ status }: { readonly status: TerminalStatus }) {
  const { mark, label } = LOOKS[status]
  return <span className={classNames('dot', mark)} role="img" aria-label={label} />
}
