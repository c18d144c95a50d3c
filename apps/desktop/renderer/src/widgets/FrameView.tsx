import type { AppView, AuthUser, ScheduleDraft } from '@kelvaron/shared'
import { createContext, type ReactNode, Suspense, useContext, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Appearance } from '../base/use-appearance.ts'

/** What the frame offers to each view of the main window. A view takes what it needs. */
export interface ViewProps {
  /** Whether this view is the one shown. The others go on behind it. */
  readonly active: boolean
  readonly user: AuthUser | null
  readonly appearance: Appearance
  readonly onGoto: (view: AppView) => void
  /** Told whether something is open here; the view's button then carries a dot. */
  readonly onActiveChange: (active: boolean) => void
  /** Shows what a terminal has done so far. */
  readonly onReport: (sessionId: string) => void
  /** Makes a plan of tasks: the plans' view gets them as `draft`, until it has told that it took them. */
  readonly onConvertToSchedule: (draft: ScheduleDraft) => void
  readonly draft: ScheduleDraft | null
  readonly onDraftConsumed: () => void
}

const TitlebarSlot = createContext<HTMLElement | null>(null)

interface FrameViewProps {
  readonly shown: boolean
  /** The part of the title bar that belongs to the views. */
  readonly titlebar: HTMLElement | null
  readonly children: ReactNode
}

/** One view of the main window with its own place in the title bar. Both keep their state while another view is shown. */
export function FrameView({ shown, titlebar, children }: FrameViewProps) {
  const [slot, setSlot] = useState<HTMLElement | null>(null)
  return (
    <>
      {titlebar ? createPortal(<div className="titlebar__slot" hidden={!shown} ref={setSlot} />, titlebar) : null}
      <main className="view" hidden={!shown}>
        <TitlebarSlot value={slot}>
          <Suspense>{children}</Suspense>
        </TitlebarSlot>
      </main>
    </>
  )
}

/** Puts a view's own tools into the title bar, beside the view's title. */
export function TitlebarTools({ children }: { readonly children: ReactNode }) {
  const slot = useContext(TitlebarSlot)
  return slot ? createPortal(children, slot) : null
}
