import type { TaskSessionEntry } from '@kelvaron/shared'
import { useEffect, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Spinner } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { Menu, MenuItem, useMenu } from '../widgets/Menu.tsx'

const REFRESH_MS = 2_000

interface TaskTerminalPickerProps {
  readonly sessionId: string
  readonly group: string
  readonly name: string
}

/** Says whose tasks these are, and leads to those of the other agent terminals. */
export function TaskTerminalPicker({ sessionId, group, name }: TaskTerminalPickerProps) {
  const { open, button, menu } = useMenu()
  return (
    <>
      <button
        type="button"
        className="picker"
        title="这份清单看哪个终端 —— 点开可在当前打开的 AI CLI 之间切换"
        {...button}
      >
        <TerminalName group={group} name={name || '选择终端'} />
        <Icon name="chevron-down" size={12} />
      </button>
      {open ? (
        <Menu label="选择终端" className="picker-menu" {...menu}>
          <TerminalEntries sessionId={sessionId} />
        </Menu>
      ) : null}
    </>
  )
}

function TerminalName({ group, name }: { readonly group: string; readonly name: string }) {
  return (
    <span className="picker__name">
      {group ? (
        <>
          <span className="picker__group cut">{group}</span>
          <span className="picker__dot dim"> · </span>
        </>
      ) : null}
      <span className="cut">{name}</span>
    </span>
  )
}

function TerminalEntries({ sessionId }: { readonly sessionId: string }) {
  const [entries, setEntries] = useState<readonly TaskSessionEntry[]>()
  const [warning, setWarning] = useState('')
  const list = useRef<HTMLDivElement>(null)
  const isLoaded = entries !== undefined
  // The menu opens before there is anything in it to focus.
  useEffect(() => {
    if (isLoaded) list.current?.querySelector<HTMLElement>('[aria-checked="true"]')?.focus()
  }, [isLoaded])

  useEffect(() => {
    const read = async () => {
      const answer = await callBridge('taskWindowSessions')
      if (answer) {
        setEntries(answer.sessions)
        setWarning('')
      } else setWarning('读取终端列表失败 —— 重启应用后再试')
    }
    void read()
    const timer = setInterval(read, REFRESH_MS)
    return () => clearInterval(timer)
  }, [])

  if (!entries) {
    return <div className="menu__head">{warning || <Spinner label="读取终端列表…" />}</div>
  }
  if (entries.length === 0) return <p className="menu__head">当前没有打开的 AI CLI 终端</p>
  return (
    <div ref={list}>
      {entries.map(({ sessionId: id, group, name, running }) => (
        <MenuItem
          key={id}
          checked={id === sessionId}
          title={group ? `${group} · ${name}` : name}
          onSelect={() => {
            if (id !== sessionId) void callBridge('taskWindowSelectSession', id)
          }}
        >
          <span className="picker-menu__entry">
            <TerminalName group={group} name={name} />
            {running ? (
              <span className="picker-menu__busy" title="正在执行任务">
                <Icon name="spinner" size={14} spin />
              </span>
            ) : null}
          </span>
        </MenuItem>
      ))}
    </div>
  )
}
