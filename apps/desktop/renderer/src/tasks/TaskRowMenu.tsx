/*
 * Shows the menu of one task and decides from its status which actions are open to it. Most items
 * only call back to the panel; moving to another terminal is done here, in a flyout that loads the
 * terminals, asks the bridge to migrate and passes the new state on before the menu closes. The
 * flyout is drawn into the body, yet its React events still rise to the menu, so it handles its
 * keys itself. The main menu closes when the user scrolls elsewhere.
 */
import type { TaskItem, TaskQueueState, TaskSessionEntry, TaskStatus } from '@kelvaron/shared'
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { askBridge, callBridge } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { Spinner } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { focusableIn, moveFocus } from '../widgets/layers.ts'
import { Menu, MenuItem } from '../widgets/Menu.tsx'
import { isOthersEdit } from './corrections.ts'
import { isBusy, isFinished } from './task-list.ts'

interface TaskRowMenuProps {
  readonly sessionId: string
  readonly task: TaskItem
  /** Without its terminal a task can't go on. */
  readonly isAlive: boolean
  /** The application ended while it ran, and its queue stands still since. */
  readonly isInterrupted: boolean
  /** The buttons at the end of the row: a press on them is theirs. */
  readonly anchor: Element | null
  readonly onClose: () => void
  readonly onContinue: () => void
  readonly onFollowUp: () => void
  /**
   * Called only after a successful move, with the state from the answer.
   */
  readonly onMoved: (state: TaskQueueState) => void
  /**
   * True pauses the task, false lets it go on.
   */
  readonly onSetPaused: (paused: boolean) => void
  readonly onEdit: () => void
  readonly onMarkDone: () => void
  readonly onRemove: () => void
}

export function TaskRowMenu(props: TaskRowMenuProps) {
  const { task, isAlive, anchor, onClose } = props
  // The menu wants a ref, but the row's element comes as a plain value. The memo keeps one ref
  // object for as long as the element is the same.
  const anchorRef = useMemo(() => ({ current: anchor }), [anchor])
  const { status } = task
  const isWaiting = status === 'queued' || status === 'paused'
  // An aborted task is still open, so it can be moved and marked as done, but not paused, because
  // it isn't waiting.
  const isOpen = isWaiting || status === 'aborted'
  // Decides which way the pause item works. A paused task in a closed terminal offers to resume,
  // but disabled; a queued one there can still be paused, as that needs no terminal.
  const canResume = status === 'paused' || props.isInterrupted
  // One value does two things: a text disables the item and explains why, undefined leaves it
  // enabled.
  const noEdit = whyNoEdit(task)
  useScrollElsewhere(onClose)

  return (
    <Menu className="task-menu" anchorRef={anchorRef} label={`操作：${task.title}`} onClose={onClose}>
      {status === 'aborted' ? (
        <MenuItem
          icon="play"
          disabled={!isAlive}
          title="继续开发：把这条任务重新发给当前终端，从上次中断的地方接着做（不会新建任务）"
          onSelect={props.onContinue}
        >
          继续开发
        </MenuItem>
      ) : null}
      <MenuItem
        icon="reply"
        title="追问这条任务：把它作为引用带到新任务里（适合「之前那个问题还没解决」）"
        onSelect={props.onFollowUp}
      >
        追问
      </MenuItem>
      {isOpen ? <MoveItem {...props} /> : null}
      <MenuItem
        icon={canResume ? 'play' : 'pause'}
        disabled={!isWaiting || (canResume && !isAlive)}
        title={canResume ? '继续执行：恢复排队，并让暂停的队列重新跑起来' : '暂停（轮到时跳过）'}
        onSelect={() => props.onSetPaused(!canResume)}
      >
        {canResume ? '继续执行' : '暂停'}
      </MenuItem>
      <MenuItem icon="pencil" disabled={noEdit !== undefined} title={noEdit ?? '编辑'} onSelect={props.onEdit}>
        编辑
      </MenuItem>
      <MenuItem
        icon="check-circle"
        disabled={!isOpen}
        title={isOpen ? '标记为已完成（不再执行）' : '只有还没了结的任务能这样标记'}
        onSelect={props.onMarkDone}
      >
        标记完成
      </MenuItem>
      <MenuItem icon="trash" danger disabled={isBusy(task)} title="删除" onSelect={props.onRemove}>
        删除
      </MenuItem>
    </Menu>
  )
}

/**
 * The first reason that applies wins, so a running task is called running even if someone else is
 * editing it too.
 */
function whyNoEdit(task: TaskItem): string | undefined {
  if (isBusy(task)) return '执行中的任务不能编辑'
  if (isFinished(task)) return '已完成的任务不能编辑（只能删除）'
  return isOthersEdit(task) ? '另一位用户还没改完这条任务' : undefined
}

/** The menu stands where its row was: who moves the list on is done with it. The page may move it by itself at any time. */
function useScrollElsewhere(onScroll: () => void): void {
  const listen = useStableCallback(({ target }: Event) => {
    // Scrolling inside a menu is spared, so a long list of terminals can be scrolled; the flyout
    // carries the attribute for this. A target that isn't an element counts as elsewhere.
    if (!(target instanceof Element && target.closest('[data-sf-menu]'))) onScroll()
  })
  useEffect(() => {
    // These two come from the user's hand. A scroll event would also come from scrolling done by
    // the code and would close the menu under the user.
    const byHand = ['wheel', 'touchmove']
    // Capturing on the window sees the event before handlers further down can stop it. Passive
    // promises not to cancel it, so scrolling needn't wait for the listener.
    for (const name of byHand) window.addEventListener(name, listen, { capture: true, passive: true })
    return () => {
      // Only the capture flag has to match for the removal; passive plays no part in it.
      for (const name of byHand) window.removeEventListener(name, listen, true)
    }
  }, [listen])
}

/**
 * Covers just the three statuses in which the move item is drawn.
 */
const MOVE_TITLES: Readonly<Partial<Record<TaskStatus, string>>> = {
  queued: '迁移到另一个已打开的 AI CLI 终端（迁移后自动排队执行）',
  paused: '迁移到另一个已打开的 AI CLI 终端（保持暂停，到目标终端后可继续执行）',
  aborted: '迁移到另一个已打开的 AI CLI 终端（保留中止记录，到目标终端后可点「继续开发」）',
}

/** Time for the pointer to cross from the item to its list. */
const LEAVE_MS = 180

/**
 * Opens its list on hover, focus or click and closes it after a short delay, so the way from the
 * item to the list doesn't lose it. Focus inside the list keeps it open even when the pointer has
 * left.
 */
function MoveItem({ sessionId, task, onMoved, onClose }: TaskRowMenuProps) {
  const item = useRef<HTMLButtonElement>(null)
  const flyout = useRef<HTMLDivElement>(null)
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [open, setOpen] = useState(false)
  const [terminals, setTerminals] = useState<readonly TaskSessionEntry[]>()
  const [note, setNote] = useState('')
  const [moving, setMoving] = useState(false)
  useEffect(() => () => clearTimeout(leaving.current), [])

  const stay = () => clearTimeout(leaving.current)
  const leave = () => {
    // Leaving by pointer and by blur may follow each other; clearing first keeps it to one timer.
    stay()
    leaving.current = setTimeout(() => {
      // the keyboard may be in the list while the pointer only rests somewhere
      if (!flyout.current?.contains(document.activeElement)) setOpen(false)
    }, LEAVE_MS)
  }
  async function show() {
    // Has to come before the check for open: who returns within the 180 ms finds the list still
    // open, and the pending close must be called off.
    stay()
    if (open) return
    setOpen(true)
    // Undefined means still loading, an empty list means that there is no other terminal. The list
    // is read again with each opening, since terminals come and go.
    setTerminals(undefined)
    setNote('')
    const answer = await callBridge('taskWindowSessions')
    // The task's own terminal is no target. Without an answer the list ends up empty, so the
    // spinner doesn't stay forever.
    setTerminals((answer?.sessions ?? []).filter((entry) => entry.sessionId !== sessionId))
  }
  async function move(target: string) {
    // One move at a time: a second would ask for a task that may already be gone from here.
    if (moving) return
    setMoving(true)
    setNote('')
    const { answer, failure } = await askBridge('taskMigrate', sessionId, task.id, target)
    setMoving(false)
    // On failure the flyout stays open with the reason, and another terminal can be tried.
    if (!answer?.ok) {
      setNote(answer?.error || failure || '迁移失败')
      return
    }
    onMoved(answer.state)
    onClose()
  }
  function onKeyDown(event: KeyboardEvent) {
    // Hover and focus open the list but leave the keyboard on the item; these two keys take it
    // inside. Preventing the default keeps Enter from also clicking the button. While the
    // terminals are loading and nothing can be focused, the focus stays.
    if (event.key !== 'ArrowRight' && event.key !== 'Enter') return
    event.preventDefault()
    if (flyout.current) focusableIn(flyout.current)[0]?.focus()
  }
  function onFlyoutKeyDown(event: KeyboardEvent<HTMLDivElement>) {
    // React passes events from a portal on to the component around it, so the outer menu would act
    // on the same key again.
    event.stopPropagation()
    if (event.key === 'ArrowLeft' || event.key === 'Tab') {
      event.preventDefault()
      // Leaving the flyout starts the timer, but focusing the item runs show, which stops it; so
      // the list stays open on the way back.
      item.current?.focus()
    } else moveFocus(event, event.currentTarget)
  }

  return (
    <>
      <button
        ref={item}
        type="button"
        role="menuitem"
        aria-haspopup="menu"
        aria-expanded={open}
        className="menu__item"
        title={MOVE_TITLES[task.status]}
        onClick={() => void show()}
        onFocus={() => void show()}
        onBlur={leave}
        onPointerEnter={() => void show()}
        onPointerLeave={leave}
        onKeyDown={onKeyDown}
      >
        <Icon name="move" />
        <span className="grow">迁移</span>
        <Icon name="chevron-right" size={12} />
      </button>
      {open && item.current
        ? createPortal(
            <div
              ref={flyout}
              data-sf-menu=""
              className="menu menu--floating"
              role="menu"
              aria-label="迁移"
              tabIndex={-1}
              style={placeFlyout(item.current)}
              onPointerEnter={stay}
              onPointerLeave={leave}
              onFocus={stay}
              onBlur={leave}
              onKeyDown={onFlyoutKeyDown}
            >
              {note ? (
                <p className="menu__head task-menu__note" role="alert">
                  {note}
                </p>
              ) : null}
              {terminals ? null : (
                <div className="menu__head">
                  <Spinner label="读取已打开的终端…" />
                </div>
              )}
              {terminals?.length === 0 ? <p className="menu__head">没有其它已打开的 AI CLI 终端</p> : null}
              {terminals?.map((terminal) => {
                // Empty parts drop out together with their separator: group "Web" and name "api"
                // give "Web · api", the name alone gives "api".
                const label = [terminal.group, terminal.name].filter(Boolean).join(' · ') || '未命名终端'
                const command = terminal.cliCmd
                return (
                  <MenuItem
                    key={terminal.sessionId}
                    icon="terminal"
                    stay
                    disabled={moving}
                    title={`迁移到 ${label}${command ? `（${command}）` : ''}`}
                    note={command ? <span className="mono">{command}</span> : undefined}
                    onSelect={() => void move(terminal.sessionId)}
                  >
                    {label}
                  </MenuItem>
                )
              })}
            </div>,
            document.body,
          )
        : null}
    </>
  )
}

/**
 * Used for the calculation and as the drawn width, so both agree.
 */
const FLYOUT_WIDTH = 216
const MARGIN = 8

/** Beside the menu, level with the item; on the other side where the window ends. */
function placeFlyout(item: HTMLElement) {
  const menu = (item.closest('[role="menu"]') ?? item).getBoundingClientRect()
  // In a window 1000 wide, a menu from 600 to 800 would need 800 + 216 = 1016, more than 992, so
  // the flyout goes left to 384. With a menu that starts at 100 the result would be -116, and the
  // margin of 8 is taken instead.
  const fitsRight = menu.right + FLYOUT_WIDTH <= innerWidth - MARGIN
  const { top } = item.getBoundingClientRect()
  // Between 120 and 340 high. In a window 700 high, an item at 500 leaves 192. One at 650 leaves
  // only 42, so the height becomes 120 and the flyout moves up to 572 to end at the margin.
  const maxHeight = Math.min(Math.max(innerHeight - top - MARGIN, 120), 340)
  return {
    width: FLYOUT_WIDTH,
    left: fitsRight ? menu.right : Math.max(MARGIN, menu.left - FLYOUT_WIDTH),
    top: Math.min(top, innerHeight - MARGIN - maxHeight),
    maxHeight,
  }
}
