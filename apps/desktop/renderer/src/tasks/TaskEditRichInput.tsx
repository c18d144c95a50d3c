import { type Ref, useImperativeHandle, useLayoutEffect, useRef } from 'react'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { RichTextBox } from '../compose/RichTextBox.tsx'
import { RichArea } from '../compose/rich-area.ts'
import { contentOfRich, type RichTaskContent, richContentOf } from '../compose/segments.ts'

export interface TaskEditHandle {
  /** What stands in the area now; settles once pasted files are saved. Nothing when the area is gone. */
  read(): Promise<RichTaskContent | undefined>
}

interface TaskEditRichInputProps {
  /** Another record starts the area anew; the same one again leaves what was typed. */
  readonly seed: RichTaskContent
  /** After every change that the user makes. */
  readonly onChange: (content: RichTaskContent) => void
  readonly ref: Ref<TaskEditHandle>
}

/** A task's text as it can be edited: words with attachments between them. */
export function TaskEditRichInput({ seed, onChange, ref }: TaskEditRichInputProps) {
  const element = useRef<HTMLDivElement>(null)
  const area = useRef<RichArea>(undefined)
  const isFilling = useRef(false)
  const tellChange = useStableCallback(() => {
    if (area.current && !isFilling.current) onChange(richContentOf(area.current.read()))
  })

  useLayoutEffect(() => {
    if (!element.current) return
    const created = new RichArea(element.current, { takes: 'files', onChange: tellChange })
    area.current = created
    return () => {
      created.dispose()
      area.current = undefined
    }
  }, [tellChange])
  useLayoutEffect(() => {
    isFilling.current = true
    area.current?.reset(contentOfRich(seed))
    isFilling.current = false
  }, [seed])

  useImperativeHandle(ref, () => ({
    read: async () => {
      await area.current?.filesSaved()
      return area.current && richContentOf(area.current.read())
    },
  }))

  return (
    <RichTextBox
      ref={element}
      className="task-edit"
      label="任务详情"
      placeholder="任务详情（可直接粘贴截图，和发送框一样）"
    />
  )
}
