import './plan-notice.css'
import type { AppView, PlanNotice } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useBridgeEvent } from '../base/bridge.ts'
import { Icon } from '../widgets/Icon.tsx'

/** Long enough for whoever looks up from a terminal. */
const LIFE_MS = 12_000

/** What plans do by themselves, said above every view. A press leads to where it can be seen. */
export function PlanNoticeHost({ onGoto }: { readonly onGoto: (view: AppView) => void }) {
  const [notice, setNotice] = useState<PlanNotice>()
  useBridgeEvent('onPlanNotify', setNotice)
  useEffect(() => {
    if (!notice) return
    const timer = setTimeout(() => setNotice(undefined), LIFE_MS)
    return () => clearTimeout(timer)
  }, [notice])

  return createPortal(
    <div className="plan-notices" role="status">
      {notice ? (
        <button
          type="button"
          className="toast plan-notice"
          onClick={() => {
            setNotice(undefined)
            onGoto(notice.clickNav === 'schedule' ? 'schedule' : 'terminal')
          }}
        >
          <Icon name="schedule" />
          <span>
            <strong>{notice.title}</strong>
            {notice.body ? <small>{notice.body}</small> : null}
          </span>
        </button>
      ) : null}
    </div>,
    document.body,
  )
}
