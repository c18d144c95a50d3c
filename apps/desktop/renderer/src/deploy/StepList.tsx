/*
 * Lists the steps of a deployment run with status, time and a log that can be unfolded. Which logs
 * are open is decided by the parent through isLogOpen, and a click is only reported back. An open
 * log scrolls along with new lines as long as the reader is at its end. Lines are coloured by how
 * they begin, and LogLines can be used without the list.
 */
import { useEffect, useRef } from 'react'
import { CopyButton } from '../widgets/CopyButton.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon, type IconName } from '../widgets/Icon.tsx'
import { formatStepTime } from './deploy-words.ts'
import type { RunStepView } from './run-views.ts'

interface StepListProps {
  readonly steps: readonly RunStepView[]
  /**
   * The index is passed along with the step, so the parent may decide by position as well as by
   * step.
   */
  readonly isLogOpen: (step: RunStepView, index: number) => boolean
  readonly onToggle: (step: RunStepView, index: number) => void
}

/**
 * Keyed by the status type, so a new status doesn't compile until it has a look. The label goes
 * into the text of class sr, beside the icon.
 */
const LOOKS: Readonly<Record<RunStepView['status'], { look: string; icon: IconName; label: string }>> = {
  ok: { look: 'step--ok', icon: 'check-circle', label: '已完成' },
  running: { look: 'step--now', icon: 'spinner', label: '执行中' },
  fail: { look: 'step--fail', icon: 'x-circle', label: '失败' },
  pending: { look: 'step--wait', icon: 'circle', label: '未开始' },
}

/** The steps of a run, each with its log behind it. */
export function StepList({ steps, isLogOpen, onToggle }: StepListProps) {
  return (
    <ol className="steps">
      {steps.map((step, index) => {
        const { look, icon, label } = LOOKS[step.status]
        const isOpen = isLogOpen(step, index)
        // Compares with undefined because 0 ms is a valid time. A running step without a time
        // shows …, and any other step without one shows nothing.
        const time = step.ms !== undefined ? formatStepTime(step.ms) : step.status === 'running' ? '…' : ''
        return (
          <li key={step.key} className={classNames('step', look)}>
            <button
              type="button"
              className="step__head"
              aria-expanded={isOpen}
              title="点击展开/收起该步骤日志"
              onClick={() => onToggle(step, index)}
            >
              <Icon name={icon} spin={icon === 'spinner'} />
              <span className="cut">
                {step.label}
                <span className="sr">，{label}</span>
              </span>
              <span>{time}</span>
              <Icon name={isOpen ? 'chevron-down' : 'chevron-right'} size={12} />
            </button>
            {isOpen && step.lines.length > 0 ? <DeployStepLog lines={step.lines} /> : null}
          </li>
        )
      })}
    </ol>
  )
}

/** Follows the end, unless the user has scrolled up to read. */
function DeployStepLog({ lines }: { readonly lines: readonly string[] }) {
  const log = useRef<HTMLDivElement>(null)
  // Starts true, and an opened log is mounted anew, so it begins at its newest line. A ref is
  // enough, since scrolling needn't draw anything again.
  const isAtEnd = useRef(true)

  // biome-ignore lint/correctness/useExhaustiveDependencies: new lines are the reason to scroll
  useEffect(() => {
    // scrollHeight is more than can be scrolled, and the browser stops at the end.
    if (isAtEnd.current) log.current?.scrollTo({ top: log.current.scrollHeight })
  }, [lines])

  return (
    <div
      ref={log}
      className="log"
      onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
        // Allows 8 pixels for rounding and small movements. With a height of 800 and a view of
        // 200, a scrollTop of 595 gives 795 and still follows, while 580 gives 780 and stops.
        isAtEnd.current = scrollTop + clientHeight >= scrollHeight - 8
      }}
    >
      <CopyButton title="复制该步骤全部日志" textOf={() => lines.join('\n')} />
      <LogLines lines={lines} />
    </div>
  )
}

/** What the run says about itself is quieter than what the server says. */
export function LogLines({ lines }: { readonly lines: readonly string[] }) {
  // For a command only the prompt is dimmed: "$ ls" becomes a dim "$" followed by " ls", with its
  // space kept.
  return lines.map((line, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: lines have nothing else, and come only at the end
    <div key={index} className={lookOfLine(line)}>
      {line.startsWith('$ ') ? (
        <>
          <span className="dim">$</span>
          {line.slice(1)}
        </>
      ) : (
        line || ' '
      )}
    </div>
  ))
}

function lookOfLine(line: string): string | undefined {
  // The patterns look at the start of the line only, so a mark further on in server output has no
  // effect. "AI 判定：✗" at the start gives 'bad'.
  if (/^(?:✗|AI 判定：✗)/.test(line)) return 'bad'
  if (/^(?:✓|AI 判定：✓)/.test(line)) return 'ok'
  // The space after # is required: "# note" is dimmed, while "#!/bin/sh" keeps its normal look.
  if (/^(?:# |（)/.test(line)) return 'dim'
  return undefined
}
