import type { ReactNode } from 'react'
import { callBridge } from '../base/bridge.ts'
import { IconButton } from './Button.tsx'
import { useEscape } from './layers.ts'

interface WindowHeadProps {
  readonly title: string
  /** Behind the title. */
  readonly news?: ReactNode
  /** Buttons before the one that closes. */
  readonly children: ReactNode
}

/** The top of a window without a frame. It moves the window, and closes it like Escape does. */
export function WindowHead({ title, news, children }: WindowHeadProps) {
  const close = () => void callBridge('windowSelfControl', 'close')
  useEscape(true, close)
  return (
    <header className="titlebar">
      <img className="titlebar__logo" src="./logo.png" alt="" draggable={false} />
      <h1 className="titlebar__title">{title}</h1>
      <div className="titlebar__slot dim">{news}</div>
      <div className="titlebar__win">
        {children}
        <IconButton icon="close" label="关闭（Esc）" className="is-close" onClick={close} />
      </div>
    </header>
  )
}
