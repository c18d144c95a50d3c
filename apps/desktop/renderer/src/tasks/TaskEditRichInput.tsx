import { type Ref, useImperativeHandle, useLayoutEffect, useRef } from 'react'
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
  readonly placeholder?: string
  readonly ref?: Ref<TaskEditHandle>
}

const PLACEHOLDER = '任务详情（可直接粘贴截图，和发送框一样）'

/** A task's text as it can be edited: words with attachments between them. */
export function TaskEditRichInput({ seed, placeholder = PLACEHOLDER, ref }: TaskEditRichInputProps) {
  const element = useRef<HTMLDivElement>(null)
  const area = useRef<RichArea>(undefined)

  useLayoutEffect(() => {
    if (!element.current) return
    const created = new RichArea(element.current, { imagesOnly: true })
    area.current = created
    return () => {
      created.dispose()
      area.current = undefined
    }
  }, [])
  useLayoutEffect(() => area.current?.reset(contentOfRich(seed)), [seed])

  useImperativeHandle(ref, () => ({
    read: async () => {
      await area.current?.filesSaved()
      return area.current && richContentOf(area.current.read())
    },
  }))

  return <RichTextBox ref={element} className="task-edit" label="任务详情" placeholder={placeholder} />
}
