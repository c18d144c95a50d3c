import type { TaskQuote } from '@kelvaron/shared'
import { type ReactNode, type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { isComposed } from '../base/composed-key.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { Button } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { pasteCount } from './chips.ts'
import { Composer, type ComposerEvents } from './composer.ts'
import { QuickCommands } from './QuickCommands.tsx'
import { RichTextBox } from './RichTextBox.tsx'

/**
 * Where tasks are written. It keeps what is being written by itself: give it the terminal's id as `key`, take it away
 * for other days, and it comes back as it was. `onSent` gets each task at once, `onAdded` then the queue that holds it;
 * a follow-up comes in through the handle. Its pictures are shown by the `ImageHoverPreview` of whatever contains it;
 * sending hides that.
 */
interface ComposeBoxProps extends Pick<ComposerEvents, 'onSent' | 'onAdded' | 'onSettled'> {
  readonly sessionId: string
  readonly cwd: string | undefined
  readonly cliCmd: string | undefined
  readonly group: string
  readonly name: string
  /** The terminal has gone: what is written stays, for the next one in its place. */
  readonly closed: boolean
  /** At the left of the row under the text. */
  readonly tools: ReactNode
  readonly ref: Ref<ComposeBoxHandle>
}

export interface ComposeBoxHandle {
  insertQuote(quote: TaskQuote): void
}

export function ComposeBox(props: ComposeBoxProps) {
  const { sessionId, cwd = '', cliCmd = '', group, name, onSent, onAdded, onSettled, closed, tools, ref } = props
  const text = useRef<HTMLDivElement>(null)
  const composer = useRef<Composer>(undefined)
  const [sendable, setSendable] = useState(false)
  const [pasted, setPasted] = useState<string>()
  const place = JSON.stringify([group, name, cliCmd, cwd])
  const tellSent = useStableCallback(onSent)
  const tellAdded = useStableCallback(onAdded)
  const tellSettled = useStableCallback(onSettled)

  // biome-ignore lint/correctness/useExhaustiveDependencies: a terminal that is renamed meanwhile keeps its box
  useLayoutEffect(() => {
    if (!text.current) return
    const created = new Composer(text.current, sessionId, place, {
      onSendable: setSendable,
      onSent: tellSent,
      onAdded: tellAdded,
      onSettled: tellSettled,
      onOpenPaste: setPasted,
    })
    composer.current = created
    return () => created.dispose()
  }, [sessionId])

  useEffect(() => composer.current?.setPlace(place), [place])

  useImperativeHandle(ref, () => ({ insertQuote: (quote) => composer.current?.insertQuote(quote) }), [])

  const send = () => {
    if (!closed) composer.current?.send()
  }

  return (
    <div className="compose">
      <RichTextBox
        ref={text}
        label="任务需求"
        placeholder="输入任务需求，Enter 提交（Shift+Enter 换行），粘贴图片自动附带…"
        onKeyDown={(event) => {
          // While an input method composes, Enter takes over its text.
          if (event.key !== 'Enter' || event.shiftKey || isComposed(event.nativeEvent)) return
          event.preventDefault()
          send()
        }}
      />
      <div className="compose__tools">
        {tools}
        <span className="grow" />
        <QuickCommands
          cliCmd={cliCmd}
          terminalName={name}
          disabled={closed}
          onCommand={(command) => {
            void composer.current?.runCommand(command)
            text.current?.focus()
          }}
        />
        <Button
          size="s"
          look="primary"
          icon="send"
          title="添加任务（Enter）"
          disabled={!sendable || closed}
          onClick={() => {
            send()
            text.current?.focus()
          }}
        >
          发送
        </Button>
      </div>
      {pasted === undefined ? null : (
        <Dialog
          title={`粘贴内容 · ${pasteCount(pasted)}`}
          width={720}
          onClose={() => setPasted(undefined)}
          footer={
            <Button size="l" onClick={() => setPasted(undefined)}>
              关闭
            </Button>
          }
        >
          <pre className="pasted">{pasted}</pre>
        </Dialog>
      )}
    </div>
  )
}
