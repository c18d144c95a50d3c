import { hasOwnTitle, type TaskItem, type TaskPatch } from '@kelvaron/shared'
import { useEffect, useRef, useState } from 'react'
import { putCaretAtEnd } from '../compose/caret.ts'
import { stripImageLines } from '../compose/file-kinds.ts'
import type { RichTaskContent } from '../compose/segments.ts'
import { Button } from '../widgets/Button.tsx'
import { useLeaving } from '../widgets/Leaving.tsx'
import { useEscape, useFocusReturn, useWholeDoubleClick } from '../widgets/layers.ts'
import { type TaskEditHandle, TaskEditRichInput } from './TaskEditRichInput.tsx'

interface TaskEditFormProps {
  readonly task: TaskItem
  /** Where the form was left. */
  readonly correction: TaskPatch | undefined
  /** The user has just asked for it. A form that is only found again doesn't take the words meant for a new task. */
  readonly takesFocus: boolean
  /** Told of every change: the page, or all of Pelora, may go at any time. */
  readonly onEdit: (correction: TaskPatch) => void
  /** Answers whether the change was taken; the form stays open until then. */
  readonly onSave: (patch: TaskPatch) => Promise<boolean>
  readonly onClose: () => void
}

/** Changes the title and text of a waiting task. */
export function TaskEditForm({ task, correction, takesFocus, onEdit, onSave, onClose }: TaskEditFormProps) {
  const [edit, setEdit] = useState(correction)
  const [seed] = useState(() => contentOf({ ...task, ...correction }))
  const [saving, setSaving] = useState(false)
  const [focused, setFocused] = useState(false)
  const input = useRef<TaskEditHandle>(null)
  const form = useRef<HTMLFormElement>(null)
  const title = edit?.title ?? task.title
  // a title that only repeats the text is made anew with it
  const [isTitled] = useState(() => hasOwnTitle(task))
  useFocusReturn(true)
  useWholeDoubleClick()
  useEffect(() => {
    const text = form.current?.querySelector<HTMLElement>('.task-edit')
    if (takesFocus) text?.focus({ preventScroll: true })
    if (takesFocus && text) putCaretAtEnd(text)
    form.current?.scrollIntoView({ block: 'nearest' })
  }, [takesFocus])

  function change(part: TaskPatch) {
    const next = { ...edit, ...part }
    setEdit(next)
    onEdit(next)
  }

  async function save() {
    if (saving) return
    if (!edit) {
      onClose()
      return
    }
    setSaving(true)
    const read = await input.current?.read()
    const saved =
      read && (await onSave({ ...(isTitled && { title }), detail: read.text, images: read.images, parts: read.parts }))
    if (saved) onClose()
    else setSaving(false)
  }
  const { leave, question } = useLeaving({
    hasUnsavedWork: () => edit !== undefined,
    isKept: true,
    onSave: () => void save(),
    onLeave: onClose,
  })
  useEscape(focused, leave)

  return (
    <form
      ref={form}
      className="task__form"
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      onSubmit={(event) => {
        event.preventDefault()
        void save()
      }}
    >
      {isTitled ? (
        <input
          className="field"
          placeholder="标题"
          aria-label="标题"
          value={title}
          onChange={(event) => change({ title: event.target.value })}
        />
      ) : null}
      <TaskEditRichInput
        ref={input}
        seed={seed}
        onChange={({ text, images, parts }) => change({ detail: text, images, parts })}
      />
      <div className="task__buttons">
        <Button size="s" onClick={leave}>
          取消
        </Button>
        <Button size="s" look="primary" type="submit" busy={saving}>
          保存
        </Button>
      </div>
      {question}
    </form>
  )
}

function contentOf({ detail, images = [], parts = [] }: TaskItem): RichTaskContent {
  return { text: stripImageLines(detail), images, parts }
}
