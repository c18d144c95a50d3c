import type { ReportDayRef } from '@kelvaron/shared'
import type { askBridge } from '../base/bridge.ts'
import { failureText } from './report-actions.ts'

const FAILED = '清空失败'

/** Deletes all day reports of a project, and says what came of it. */
export async function clearDayReports(
  ask: typeof askBridge,
  { cwd, cliCmd }: Pick<ReportDayRef, 'cwd' | 'cliCmd'>,
): Promise<{ readonly isDone: boolean; readonly text: string }> {
  const { answer: reports, failure } = await ask('reportDays', cwd, cliCmd)
  // Nobody knows what there is: that is no empty list.
  if (!reports) return { isDone: false, text: failure || FAILED }
  const ids = reports.map(({ id }) => id).filter((id) => id > 0)
  if (ids.length === 0) return { isDone: true, text: '这个项目还没有生成过日报，无需清空' }
  const result = await ask('reportDeleteDays', ids)
  if (!result.answer?.ok) return { isDone: false, text: failureText(result, FAILED) }
  const { failed = 0 } = result.answer
  const text =
    failed > 0
      ? `已清空 ${ids.length - failed} 篇日报，还有 ${failed} 篇老飞书文档没删掉（可能缺 drive 权限）`
      : `已清空 ${ids.length} 篇日报`
  return { isDone: true, text }
}
