import { shorten, type TaskDraft, type TaskQueueNews } from '@kelvaron/shared'
import { useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { RequirementFile } from '../compose/RequirementFile.tsx'
import { Button } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { Icon } from '../widgets/Icon.tsx'

const DETAIL_MAX = 120

interface RequirementImportProps {
  readonly sessionId: string
  readonly disabled: boolean
  readonly onAdded: (state: TaskQueueNews) => void
  /** What went wrong with the last file; empty when a new one is chosen. */
  readonly onError: (text: string) => void
}

/** Splits a requirements document into tasks and adds them all at once. */
export function RequirementImport({ sessionId, disabled, onAdded, onError }: RequirementImportProps) {
  const [drafts, setDrafts] = useState<readonly TaskDraft[]>([])
  const [note, setNote] = useState('')

  return (
    <>
      <RequirementFile
        onDrafts={setDrafts}
        onError={(text) => {
          setNote(text)
          onError(text)
        }}
      >
        {({ busy, onClick }) => (
          <Button
            size="s"
            look="quiet"
            icon="file-up"
            busy={busy}
            disabled={disabled}
            title={busy ? '解析中…' : '上传需求文件，自动拆解为多个待办任务'}
            onClick={onClick}
          >
            上传需求
          </Button>
        )}
      </RequirementFile>
      {drafts.length > 0 ? (
        <DraftsDialog
          drafts={drafts}
          note={note}
          onClose={() => setDrafts([])}
          onConfirm={async () => {
            const state = await callBridge(
              'taskAddBulk',
              sessionId,
              drafts.map(({ title, detail }) => ({ title, detail })),
            )
            if (!state) return
            onAdded(state)
            setDrafts([])
          }}
        />
      ) : null}
    </>
  )
}

interface DraftsDialogProps {
  readonly drafts: readonly TaskDraft[]
  /** What is missing among them. */
  readonly note: string
  readonly onClose: () => void
  readonly onConfirm: () => Promise<void>
}

function DraftsDialog({ drafts, note, onClose, onConfirm }: DraftsDialogProps) {
  const [adding, setAdding] = useState(false)
  async function confirm() {
    setAdding(true)
    await onConfirm()
    setAdding(false)
  }
  return (
    <Dialog
      title={`解析出 ${drafts.length} 条待办`}
      icon="file-up"
      width={480}
      locked={adding}
      onClose={onClose}
      footer={
        <>
          <Button size="l" disabled={adding} onClick={onClose}>
            取消
          </Button>
          <Button size="l" look="primary" busy={adding} onClick={() => void confirm()}>
            全部加入（{drafts.length}）
          </Button>
        </>
      }
    >
      <p>确认后加入当前任务清单并排队执行；不需要可以取消后重新上传。</p>
      {note ? <p className="hint hint--bad">{note}</p> : null}
      <ul className="drafts">
        {drafts.map(({ title, detail }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and titles may repeat
          <li key={at}>
            <Icon name="check-circle" size={14} />
            <div>
              <strong>{title}</strong>
              <small>{shorten(detail, DETAIL_MAX)}</small>
            </div>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
