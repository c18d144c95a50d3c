import { useEffect, useState } from 'react'
import { copyText } from '../base/clipboard.ts'
import { Button } from './Button.tsx'
import { showToast } from './toasts.ts'

/** How long the button says that it has copied. */
const COPIED_MS = 1500

interface CopyButtonProps {
  /** Asked at the press: a log may be long, and still grow. */
  readonly textOf: () => string
  readonly title?: string
  /** Without an icon, beside a short text. */
  readonly plain?: boolean
}

export function CopyButton({ textOf, title, plain }: CopyButtonProps) {
  const [copies, setCopies] = useState(0)
  const isCopied = copies > 0
  useEffect(() => {
    const timer = copies > 0 ? setTimeout(() => setCopies(0), COPIED_MS) : undefined
    return () => clearTimeout(timer)
  }, [copies])

  async function copy() {
    if (await copyText(textOf())) setCopies((count) => count + 1)
    else showToast('复制失败', 'bad')
  }
  return (
    <Button
      size="s"
      look="quiet"
      icon={plain ? undefined : isCopied ? 'check' : 'copy'}
      title={title}
      onClick={() => void copy()}
    >
      {isCopied ? '已复制' : '复制'}
    </Button>
  )
}
