import type { TaskQueueNews } from '@kelvaron/shared'
import { useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Icon, type IconName } from '../widgets/Icon.tsx'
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

interface QueueButtonProps {
  readonly icon: IconName
  readonly label: string
  readonly title: string
  readonly ask: () => Promise<TaskQueueNews | undefined>
  readonly take: (state: TaskQueueNews | undefined) => void
}

function QueueButton({ icon, label, title, ask, take }: QueueButtonProps) {
  return (
    <Button
      size="s"
      look={icon === 'stop' ? 'quiet-danger' : 'quiet'}
      fold
      icon={icon}
      aria-label={label}
      title={title}
      onClick={async ({ detail: clicks }) => {
        // the second one of a double click meets the button that has just taken this one's place
        if (clicks <= 1) take(await ask())
      }}
    >
      {label}
    </Button>
  )
}

interface ContinueButtonProps {
  readonly sessionId: string
  readonly held: number
  readonly take: (state: TaskQueueNews | undefined) => void
}

/** The way back from 停止. */
export function ContinueButton({ sessionId, held, take }: ContinueButtonProps) {
  return (
    <QueueButton
      icon="play"
      label="继续"
      title={`继续执行停下的 ${held} 条任务`}
      ask={() => callBridge('taskStart', sessionId)}
      take={take}
    />
  )
}

interface QueueControlsProps {
  readonly sessionId: string
  readonly facts: ReturnType<typeof queueFacts>
  readonly take: (state: TaskQueueNews | undefined) => void
}

export function QueueControls({ sessionId, facts, take }: QueueControlsProps) {
  const control = (icon: IconName, label: string, title: string, ask: QueueButtonProps['ask']) => (
    <QueueButton {...{ icon, label, title, ask, take }} />
  )
  return (
    <>
      <span className="sep" />
      {/* In one place, so that the keyboard can switch to and fro. */}
      {facts.running
        ? control('pause', '暂停', '当前任务跑完后不再喂下一条', () => callBridge('taskPauseQueue', sessionId))
        : facts.canResume
          ? control('play', '恢复', '继续执行', () => callBridge('taskResumeQueue', sessionId))
          : null}
      {facts.canSkip
        ? control('skip', '跳过当前', 'Ctrl+C 打断当前任务并标记「已中止」，自动继续下一条', () =>
            callBridge('taskSkipCurrent', sessionId),
          )
        : null}
      {control('stop', '停止', 'Ctrl+C 打断当前并停止队列；被打断的任务标记「已中止」，之后发新任务只跑新的', () =>
        callBridge('taskStop', sessionId, true),
      )}
    </>
  )
}
