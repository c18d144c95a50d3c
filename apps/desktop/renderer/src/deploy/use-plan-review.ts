import type { PlanReviewItem } from '@kelvaron/shared'
import { useRef, useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import { type CheckItem, worstFirst } from './target-check.ts'

type ReviewRequest = Parameters<typeof askBridge<'deployReviewPlan'>>[1]

const MOST_ITEMS = 10
const MOST_COMMANDS = 6

export interface PlanReview {
  /** Missing: nothing was checked, or the results were closed. */
  readonly items: readonly CheckItem[] | undefined
  readonly isRunning: boolean
  /** Places of the lines whose commands were taken over. */
  readonly applied: ReadonlySet<number>
  /** Shows what was found here at once, and what the model says of the plan below it. Answers whether it was shown. */
  readonly run: (found: readonly CheckItem[], request: ReviewRequest) => Promise<boolean>
  readonly markApplied: (at: number) => void
  readonly close: () => void
}

export function usePlanReview(): PlanReview {
  const [items, setItems] = useState<readonly CheckItem[]>()
  const [isRunning, setIsRunning] = useState(false)
  const [applied, setApplied] = useState<ReadonlySet<number>>(new Set())
  /** Counts runs and closings: an answer to an earlier one is dropped. */
  const turn = useRef(0)

  return {
    items,
    isRunning,
    applied,
    async run(found, request) {
      turn.current += 1
      const own = turn.current
      setApplied(new Set())
      setItems(worstFirst(found))
      setIsRunning(true)
      const { answer, failure } = await askBridge('deployReviewPlan', request)
      if (own !== turn.current) return false
      setItems(worstFirst([...found, ...(failure ? [CALL_FAILED] : advice(answer?.items, answer?.why))]))
      setIsRunning(false)
      return true
    },
    markApplied: (at) => setApplied((now) => new Set(now).add(at)),
    close() {
      turn.current += 1
      setItems(undefined)
      setIsRunning(false)
    },
  }
}

const CALL_FAILED: CheckItem = { tone: 'note', text: '（AI 模拟调用失败——以上是结构检查结果）' }

function advice(given: readonly PlanReviewItem[] | undefined, why = '语言模型不可用'): readonly CheckItem[] {
  const items = (given ?? []).slice(0, MOST_ITEMS).flatMap(({ ok, text, suggestion, commands }): CheckItem[] => {
    if (!text) return []
    const lines = (commands ?? []).map((command) => command.trim()).filter(Boolean)
    return [
      {
        tone: ok ? 'ok' : 'warn',
        ai: true,
        text: text.slice(0, 300),
        ...(suggestion && { suggestion: suggestion.slice(0, 200) }),
        ...(lines.length > 0 && { commands: lines.slice(0, MOST_COMMANDS) }),
      },
    ]
  })
  if (items.length > 0) return items
  return [{ tone: 'note', text: `没有做 AI 模拟检查（${why}），以上只是结构检查的结果。` }]
}
