import { createContext, type ReactNode, Suspense, useContext, useState } from 'react'
import { createPortal } from 'react-dom'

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
