/*
 * Shows how a check by hand stands: running, failed, or nothing newer found. The state picks the
 * icon, the footer buttons and the text, and the buttons only call back to the owner, which
 * changes the state or takes the dialog down. A newer version has no state here, since
 * UpdateOffers then clears the check and sets an offer instead.
 */
import { Button } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { passFocus, useEscape } from '../widgets/layers.ts'
import type { ManualCheck } from './update-offers.ts'

const ICONS = { checking: 'spinner', error: 'alert', latest: 'check-circle' } as const

interface UpdateCheckDialogProps extends ManualCheck {
  readonly onClose: () => void
  readonly onRetry: () => void
}

/** With each state comes something else that can have the keyboard. */
const takeFocus = (element: HTMLElement | null) => {
  // React calls a ref with null when its element goes. The function stands outside the component
  // to stay the same between renders: a new one each time would be called again and take the focus
  // again.
  if (element) passFocus(element)
}

/** How the check goes that the user has asked for. Its end is confirmed, so a press beside it closes nothing. */
export function UpdateCheckDialog({ state, current, error, onClose, onRetry }: UpdateCheckDialogProps) {
  useEscape(state !== 'checking', onClose)
  return (
    <Dialog
      icon={ICONS[state]}
      title="检查更新"
      locked
      onClose={onClose}
      footer={
        state === 'error' ? (
          <>
            <Button size="l" onClick={onClose}>
              关闭
            </Button>
            <Button size="l" look="primary" icon="refresh" ref={takeFocus} onClick={onRetry}>
              重试
            </Button>
          </>
        ) : state === 'latest' ? (
          <Button size="l" look="primary" ref={takeFocus} onClick={onClose}>
            确定
          </Button>
        ) : undefined
      }
    >
      {state === 'checking' ? (
        <p ref={takeFocus} className="update__wait" tabIndex={-1}>
          正在检查新版本…
        </p>
      ) : null}
      {state === 'error' ? (
        <>
          <p>检查更新失败：{error || '未知错误'}</p>
          <p>当前 v{current}。请确认网络可访问云端后重试。</p>
        </>
      ) : null}
      {state === 'latest' ? <p>✓ 当前已是最新版本 v{current}</p> : null}
    </Dialog>
  )
}
