import './coach.css'
import type { DeployServer } from '@kelvaron/shared'
import { type ReactNode, useState } from 'react'
import { Button } from '../widgets/Button.tsx'
import { EditorHead } from '../widgets/EditorHead.tsx'
import { useLeaving } from '../widgets/Leaving.tsx'
import { useFocusReturn } from '../widgets/layers.ts'
import { CoachPasswordBar } from './CoachPasswordBar.tsx'
import { SimTerminal } from './SimTerminal.tsx'

interface CoachPageProps {
  readonly title: string
  /** The way through the page, in a few words. */
  readonly about: string
  readonly server: DeployServer
  readonly canSave: boolean
  /** Something has come of it that isn't saved. */
  readonly hasWork: boolean
  /** Forgets what was done so far; the login begins anew with it. */
  readonly onReset?: () => void
  /** The next command is given to a shell that has just begun. */
  readonly onReconnect: () => void
  readonly onSave: () => void
  readonly onClose: () => void
  readonly onServerUpdate: (server: DeployServer) => void
  readonly onLine: (command: string) => void
  /** What comes of it, under the terminal. */
  readonly children: ReactNode
}

/** The user does something on the server, in a terminal that is listened to. */
export function CoachPage(props: CoachPageProps) {
  const {
    title,
    about,
    server,
    canSave,
    hasWork,
    onReset,
    onReconnect,
    onSave,
    onClose,
    onServerUpdate,
    onLine,
    children,
  } = props
  const [connection, setConnection] = useState(0)
  useFocusReturn(true)
  const { leave, question } = useLeaving({
    hasUnsavedWork: () => hasWork,
    note: '离开后，这次演练的结果不会填进卡片。',
    missing: canSave ? [] : ['要保存的内容'],
    onSave,
    onLeave: onClose,
  })
  function reconnect() {
    setConnection((turn) => turn + 1)
    onReconnect()
  }
  return (
    <div className="sheet editor editor--full">
      <EditorHead title={title} onBack={leave} marks={<span className="hint cut editor__sub">{about}</span>}>
        {onReset ? (
          <Button
            look="quiet"
            icon="refresh"
            fold
            title="清空记录与提炼结果，重新走一遍流程"
            onClick={() => {
              onReset()
              reconnect()
            }}
          >
            重置
          </Button>
        ) : null}
        <Button look="primary" disabled={!canSave} onClick={onSave}>
          确认保存
        </Button>
      </EditorHead>
      <div className="editor__body coach">
        <CoachPasswordBar
          server={server}
          onSaved={(saved) => {
            onServerUpdate(saved)
            reconnect()
          }}
        />
        <SimTerminal key={connection} server={server} onClose={leave} onReconnect={reconnect} onLine={onLine} />
        {children}
      </div>
      {question}
    </div>
  )
}
