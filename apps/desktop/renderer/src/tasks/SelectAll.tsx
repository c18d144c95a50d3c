import { useEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { IconButton } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'

/** Stays this long after the last tick is gone: whoever unticked one row may want another. */
const LINGER_MS = 5_000

interface SelectAllProps {
  readonly tickedCount: number
  readonly allTicked: boolean
  readonly onToggle: (all: boolean) => void
}

/** The first place in the panel's head: the way back to a hidden main window, else "select all" while rows are ticked. */
export function SelectAll({ tickedCount, allTicked, onToggle }: SelectAllProps) {
  const [mainHidden, setMainHidden] = useState(false)
  useBridgeEvent('onMainVisibility', ({ visible }) => setMainHidden(!visible))
  useEffect(() => {
    void callBridge('mainVisibilityGet').then((answer) => {
      if (answer) setMainHidden(!answer.visible)
    })
  }, [])

  const [shown, setShown] = useState(false)
  const [hovered, setHovered] = useState(false)
  const ticking = tickedCount > 0
  if (ticking && !shown) setShown(true)
  useEffect(() => {
    if (ticking || hovered) return
    const timer = setTimeout(() => setShown(false), LINGER_MS)
    return () => clearTimeout(timer)
  }, [ticking, hovered])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps its content from going away under the pointer
    <span className="tasks__slot" onMouseEnter={() => setHovered(true)} onMouseLeave={() => setHovered(false)}>
      {mainHidden ? (
        <IconButton
          size="s"
          icon="desktop"
          label="打开主面板（自动吸附在一起）"
          onClick={() => void callBridge('showMainWindow')}
        />
      ) : shown ? (
        <input
          className="check"
          type="checkbox"
          title={allTicked && ticking ? '取消全选' : '全选所有任务'}
          aria-label="全选所有任务"
          checked={allTicked && ticking}
          onChange={() => onToggle(!(allTicked && ticking))}
        />
      ) : (
        <Icon name="tasks" />
      )}
    </span>
  )
}
