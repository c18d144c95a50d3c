import type { TaskQueueState } from '@kelvaron/shared'
import { useRef, useState } from 'react'
import { callBridge } from '../app/bridge.ts'
import { Button, IconButton } from '../widgets/button.tsx'
import { Icon } from '../widgets/icon.tsx'
import { useEscape } from '../widgets/layers.ts'
import type { queueFacts } from './task-list.ts'

export function FilterField({
  filter,
  onFilter,
}: {
  readonly filter: string
  readonly onFilter: (filter: string) => void
}) {
  const input = useRef<HTMLInputElement>(null)
  const [focused, setFocused] = useState(false)
  const clear = () => {
    onFilter('')
    input.current?.focus()
  }
  useEscape(focused && filter !== '', clear)
  return (
    <>
      <Icon name="filter" size={14} />
      <input
        ref={input}
        placeholder="过滤任务（标题 / 详情）…"
        aria-label="过滤任务"
        spellCheck={false}
        value={filter}
        onChange={(event) => onFilter(event.target.value)}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
      />
      {filter ? <IconButton size="s" icon="close" iconSize={12} label="清空过滤" onClick={clear} /> : null}
    </>
  )
}

interface QueueControlsProps {
  readonly sessionId: string
  readonly facts: ReturnType<typeof queueFacts>
  readonly take: (state: TaskQueueState | undefined) => void
}

export function QueueControls({ sessionId, facts, take }: QueueControlsProps) {
  const control = (method: 'taskPauseQueue' | 'taskResumeQueue' | 'taskSkipCurrent') => async () =>
    take(await callBridge(method, sessionId))
  return (
    <>
      <span className="sep" />
      {facts.running ? (
        <Button
          size="s"
          look="quiet"
          fold
          icon="pause"
          aria-label="暂停"
          title="当前任务跑完后不再喂下一条"
          onClick={control('taskPauseQueue')}
        >
          暂停
        </Button>
      ) : null}
      {facts.canSkip ? (
        <Button
          size="s"
          look="quiet"
          fold
          icon="skip"
          aria-label="跳过当前"
          title="Ctrl+C 打断当前任务并标记「已中止」，自动继续下一条"
          onClick={control('taskSkipCurrent')}
        >
          跳过当前
        </Button>
      ) : null}
      {facts.manualPause ? (
        <Button
          size="s"
          look="quiet"
          fold
          icon="play"
          aria-label="恢复"
          title="继续执行"
          onClick={control('taskResumeQueue')}
        >
          恢复
        </Button>
      ) : null}
      <Button
        size="s"
        look="quiet-danger"
        fold
        icon="stop"
        aria-label="停止"
        title="Ctrl+C 打断当前并停止队列；被打断的任务标记「已中止」，之后发新任务只跑新的"
        onClick={async () => take(await callBridge('taskStop', sessionId, true))}
      >
        停止
      </Button>
    </>
  )
}
