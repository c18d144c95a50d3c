import type { DeployRunKind } from '@kelvaron/shared'
import { type MouseEvent, useEffect, useRef, useState } from 'react'
import { isComposed } from '../base/composed-key.ts'
import { Button } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { DEPLOY_RUN_LABELS } from './deploy-words.ts'
import type { OpenQuestion } from './run-views.ts'
import { LogLines } from './StepList.tsx'

/** Another question may come under the pointer just as the user presses a button of the one before: a phone may answer, too. */
const UNREAD_MS = 600

interface QuestionCardProps {
  readonly question: OpenQuestion
  /** Whose run asks, and on which server. */
  readonly from: string
  readonly kind: DeployRunKind
  /** Leads to that run; missing when it is the one on the page. */
  readonly onVisit: (() => void) | undefined
  /** The view is shown. */
  readonly active: boolean
  readonly onText: (answer: string) => void
  readonly onAnswer: (action: 'retry' | 'skip' | 'abort') => void
}

/** Comes into view with the focus in its field, unless the user is typing somewhere else. */
export function QuestionCard({ question, from, kind, onVisit, active, onText, onAnswer }: QuestionCardProps) {
  const { text, detail, canSkip, reply, draft, answer } = question
  const takesText = reply !== 'choice'
  const card = useRef<HTMLElement>(null)
  const field = useRef<HTMLInputElement>(null)
  const isHere = !onVisit
  const [isUnread, setIsUnread] = useState(true)
  useEffect(() => {
    const timer = setTimeout(() => setIsUnread(false), UNREAD_MS)
    return () => clearTimeout(timer)
  }, [])

  /** The second press of a double click was meant for the question before this one. */
  const answers = (action: 'retry' | 'skip' | 'abort') => (event: MouseEvent) => {
    if (event.detail < 2) onAnswer(action)
  }

  useEffect(() => {
    if (!active || !isHere || isTyping()) return
    const input = field.current
    input?.focus({ preventScroll: true })
    input?.setSelectionRange(input.value.length, input.value.length)
    card.current?.scrollIntoView({ block: 'nearest' })
  }, [active, isHere])

  return (
    <section ref={card} className="card question" aria-label="等待处理">
      <h2>
        <Icon name="question" />
        <span>
          <span className="sr">❓ </span>
          {text}
        </span>
      </h2>
      {onVisit ? (
        <p className="line question__from">
          <span className="badge badge--wait">{from}</span>
          <Button size="s" look="quiet" onClick={onVisit}>
            查看这次{DEPLOY_RUN_LABELS[kind]}
          </Button>
        </p>
      ) : (
        <p className="hint">{from}</p>
      )}
      <div className="log">
        <LogLines lines={detail.split('\n')} />
      </div>
      {takesText ? (
        <input
          ref={field}
          className="field field--l mono"
          type={reply === 'secret' ? 'password' : 'text'}
          autoComplete="off"
          value={answer}
          placeholder={reply === 'secret' ? '密码' : reply ? '发给服务器的回答' : '修正后的命令或路径'}
          aria-label={reply ? '发给服务器的回答' : '修正后的命令或路径'}
          spellCheck={false}
          onChange={(event) => onText(event.target.value)}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && !isComposed(event.nativeEvent) && !isUnread) onAnswer('retry')
          }}
        />
      ) : null}
      {draft ? <p className="hint">改好后按 Enter 重试{kind === 'rollback' ? '' : '；成功后自动更新配置'}</p> : null}
      <div className="line question__foot">
        <Button look="primary" disabled={isUnread} onClick={answers('retry')}>
          {reply === 'wait' && !answer ? '继续等待' : reply && takesText ? '发送回答' : '补充并重试'}
        </Button>
        {canSkip ? (
          <Button disabled={isUnread} onClick={answers('skip')}>
            跳过继续
          </Button>
        ) : null}
        <Button look="danger" disabled={isUnread} onClick={answers('abort')}>
          中止{DEPLOY_RUN_LABELS[kind]}
        </Button>
      </div>
    </section>
  )
}

function isTyping(): boolean {
  return document.activeElement?.matches('input, textarea, [contenteditable], .xterm *, [role="dialog"] *') ?? false
}
