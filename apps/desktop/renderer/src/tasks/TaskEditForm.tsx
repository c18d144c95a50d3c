import type { TaskItem, TaskPatch } from '@kelvaron/shared'
import { useEffect, useRef, useState } from 'react'
import { stripImageLines } from '../compose/file-kinds.ts'
import { Button } from '../widgets/Button.tsx'
import { useFocusReturn } from '../widgets/layers.ts'
import { type TaskEditHandle, TaskEditRichInput } from './TaskEditRichInput.tsx'

interface TaskEditFormProps {
  readonly task: TaskItem
  /** Answers whether the change was taken; the form stays open until then. */
  readonly onSave: (patch: TaskPatch) => Promise<boolean>
  readonly onClose: () => void
}

/** Changes the title and text of a waiting task. */
export function TaskEditForm({ task, onSave, onClose }: TaskEditFormProps) {
  const [title, setTitle] = useState(task.title)
  const [seed] = useState(() => ({
    text: stripImageLines(task.detail),
    images: task.images ?? [],
    parts: task.parts ?? [],
  }))
  const [saving, setSaving] = useState(false)
  const content = useRef<TaskEditHandle>(null)
  const form = useRef<HTMLFormElement>(null)
  useFocusReturn(true)
  useEffect(() => {
    form.current?.querySelector('input')?.focus({ preventScroll: true })
    form.current?.scrollIntoView({ block: 'nearest' })
  }, [])

  async function save() {
    if (saving) return
    setSaving(true)
    const read = await content.current?.read()
    const saved = read && (await onSave({ title, detail: read.text, images: read.images, parts: read.parts }))
    if (saved) onClose()
    else setSaving(false)
  }

  return (
    <form
      ref={form}
      className="task__form"
      onSubmit={(event) => {
        event.preventDefault()
        void save()
      }}
    >
      <input
        className="field"
        placeholder="标题"
        aria-label="标题"
        value={title}
        onChange={(event) => setTitle(event.target.value)}
      />
      <TaskEditRichInput ref={content} seed={seed} />
      <div className="task__buttons">
        <Button size="s" onClick={onClose}>
          取消
        </Button>
        <Button size="s" look="primary" type="submit" busy={saving}>
          保存
        </Button>
      </div>
    </form>
  )
}
