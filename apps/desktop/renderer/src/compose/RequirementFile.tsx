import type { TaskDraft } from '@kelvaron/shared'
import { type ReactNode, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'

const TYPES = '.txt,.md,.markdown,.json,.yaml,.yml,.csv,.log,.py,.js,.ts,.tsx,.java'

/** More than is ever accepted, so that the answer to a huge log is still that it is too long. */
const READ_MAX_BYTES = 256 * 1024

/** Editors on Chinese Windows still save in the old national encoding, or in what they call Unicode. */
async function readText(file: File): Promise<string> {
  const bytes = await file.slice(0, READ_MAX_BYTES).arrayBuffer()
  const [first, second] = new Uint8Array(bytes)
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  try {
    // `stream` allows a last letter that was cut in half.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })
  } catch {
    return new TextDecoder('gb18030').decode(bytes)
  }
}

/** Word, Excel, PDF and pictures: a model makes up tasks from what stands there. */
const NO_TEXT = /\0|^%PDF-/

interface RequirementFileProps {
  /** The button that asks for the file. */
  readonly children: (button: { readonly busy: boolean; readonly onClick: () => void }) => ReactNode
  readonly onDrafts: (drafts: readonly TaskDraft[]) => void
  /** What went wrong with the last file, or is missing among its drafts; empty when a new one is chosen. */
  readonly onError: (text: string) => void
}

/** Lets the language model split a requirements document into tasks. */
export function RequirementFile({ children, onDrafts, onError }: RequirementFileProps) {
  const input = useRef<HTMLInputElement>(null)
  const [parsing, setParsing] = useState(false)

  async function parse(file: File) {
    setParsing(true)
    onError('')
    onDrafts([])
    const content = await readText(file).catch(() => undefined)
    const isText = content !== undefined && !NO_TEXT.test(content)
    const answer = isText ? await callBridge('taskParseContent', content) : undefined
    setParsing(false)
    if (content !== undefined && !isText)
      onError('只能读文本文件：请把文档另存为 .txt 或 .md 再上传，或把内容粘贴到输入框')
    else if (!answer || answer.error) onError(answer?.error ?? '文件读取失败')
    else if (answer.drafts.length === 0)
      onError(answer.note ?? '没有拆出任务：文件里没有待办，或语言模型没有回答。可以把内容直接粘贴到输入框')
    else {
      onDrafts(answer.drafts)
      onError(answer.note ?? '')
    }
  }

  return (
    <>
      {children({ busy: parsing, onClick: () => input.current?.click() })}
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
    </>
  )
}
