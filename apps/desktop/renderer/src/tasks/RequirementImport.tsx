import { cutText, type TaskDraft, type TaskQueueState } from '@kelvaron/shared'
import { useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { Icon } from '../widgets/Icon.tsx'

const TYPES = '.txt,.md,.markdown,.json,.yaml,.yml,.csv,.log,.py,.js,.ts,.tsx,.java'
const DETAIL_MAX = 120

/** More than is ever accepted, so that the answer to a huge log is still that it is too long. */
const READ_MAX_BYTES = 256 * 1024

/** Editors on Chinese Windows still save in the old national encoding. */
async function readText(file: File): Promise<string> {
  const bytes = await file.slice(0, READ_MAX_BYTES).arrayBuffer()
  try {
    // `stream` allows a last letter that was cut in half.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })
  } catch {
    return new TextDecoder('gb18030').decode(bytes)
  }
}

interface RequirementImportProps {
  readonly sessionId: string
  readonly disabled: boolean
  readonly onAdded: (state: TaskQueueState) => void
  /** What went wrong with the last file; empty when a new one is chosen. */
  readonly onError: (text: string) => void
}

/** Splits a requirements document into tasks and adds them all at once. */
export function RequirementImport({ sessionId, disabled, onAdded, onError }: RequirementImportProps) {
  const input = useRef<HTMLInputElement>(null)
  const [parsing, setParsing] = useState(false)
  const [drafts, setDrafts] = useState<readonly TaskDraft[]>([])

  async function parse(file: File) {
    setParsing(true)
    onError('')
    const content = await readText(file).catch(() => undefined)
    const answer = content === undefined ? undefined : await callBridge('taskParseContent', content)
    setParsing(false)
    if (!answer || answer.error) onError(answer?.error ?? '文件读取失败')
    else setDrafts(answer.drafts ?? [])
  }

  return (
    <>
      <Button
        size="s"
        look="quiet"
        icon="file-up"
        busy={parsing}
        disabled={disabled}
        title={parsing ? '解析中…' : '上传需求文件，自动拆解为多个待办任务'}
        onClick={() => input.current?.click()}
      >
        上传需求
      </Button>
      <input
        ref={input}
        type="file"
        accept={TYPES}
        hidden
        onChange={({ currentTarget }) => {
          const file = currentTarget.files?.[0]
          // The same file can be chosen again.
          currentTarget.value = ''
          if (file) void parse(file)
        }}
      />
      {drafts.length > 0 ? (
        <DraftsDialog
          drafts={drafts}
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
  readonly onClose: () => void
  readonly onConfirm: () => Promise<void>
}

function DraftsDialog({ drafts, onClose, onConfirm }: DraftsDialogProps) {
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
      <ul className="drafts">
        {drafts.map(({ title, detail }, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and titles may repeat
          <li key={at}>
            <Icon name="check-circle" size={14} />
            <div>
              <strong>{title}</strong>
              <small>{detail.length > DETAIL_MAX ? `${cutText(detail, DETAIL_MAX)}…` : detail}</small>
            </div>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
