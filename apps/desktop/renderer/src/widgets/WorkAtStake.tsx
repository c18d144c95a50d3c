/*
 * Lists what ending the app would cut off, one paragraph for each kind of work present, and draws
 * nothing when there is none.
 */
import type { WorkInProgress } from '@kelvaron/shared'

interface WorkAtStakeProps {
  readonly work: WorkInProgress
  /** What would end Pelora. */
  readonly by: '退出' | '重启'
}

/** For the question before Pelora ends. */
export function WorkAtStake({ work: { terminals, deployments, hasOpenForm }, by }: WorkAtStakeProps) {
  // `length > 0` yields a boolean; a bare 0 would be drawn as text.
  return (
    <>
      {deployments.length > 0 && (
        <p>
          发布进行中，{by}会终止：{deployments.join('、')}
        </p>
      )}
      {terminals.length > 0 && (
        <p>
          AI CLI 还在执行，{by}会中断：{terminals.join('、')}
        </p>
      )}
      {hasOpenForm && <p>有未保存的修改，{by}会丢失。</p>}
    </>
  )
}
