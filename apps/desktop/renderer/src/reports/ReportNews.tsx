/*
 * Stacks the notices above the figures: the store's current message, which can be closed, and a
 * warning about settings that hold back recording or reports. It only reads the state it is given;
 * closing a message goes back to the store through hush().
 */
import { IconButton } from '../widgets/Button.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import type { ReportState, ReportStore } from './report-store.ts'

interface ReportNewsProps {
  readonly store: ReportStore
  readonly state: ReportState
  /** Day reports are made below. */
  readonly hasDays: boolean
}

/** As on the button that is meant. */
const GEAR = (
  <>
    <span className="sr">⚙️</span>
    <Icon name="settings" size={14} />
  </>
)

/** What came of the last press, and what the settings keep from happening. */
export function ReportNews({ store, state, hasDays }: ReportNewsProps) {
  // At most one settings warning shows, since the one about the missing time needs recording to be
  // on. It also waits for isLoaded, so it doesn't judge by settings that haven't been loaded yet.
  const { message, settings } = state
  return (
    <>
      {message ? (
        <Notice
          tone={message.isBad ? 'fail' : 'info'}
          icon={message.isBad ? 'alert' : 'check-circle'}
          action={<IconButton size="s" icon="close" label="关闭提示" onClick={() => store.hush()} />}
        >
          {message.text}
        </Notice>
      ) : null}
      {settings.isRecording ? null : (
        <Notice tone="busy" icon="alert">
          自动记录已关闭：下面只显示历史数据，新会话不再统计。点右上角 {GEAR} 开启。
        </Notice>
      )}
      {hasDays && settings.isRecording && settings.isLoaded && !settings.autoTime ? (
        <Notice tone="busy" icon="alert">
          提炼已开启，但还没设置「发送报告时间」：日报<b>不会自动生成</b>，只能在下面手动生成。点右上角 {GEAR}{' '}
          选一个时间。
        </Notice>
      ) : null}
    </>
  )
}
