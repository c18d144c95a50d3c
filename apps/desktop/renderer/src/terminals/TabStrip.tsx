import { type KeyboardEvent, type PointerEvent, useCallback, useEffect, useRef, useState } from 'react'
import { PresetTypeIcon } from '../presets/PresetTypeIcon.tsx'
import { IconButton } from '../widgets/Button.tsx'
import { tabAfterKey } from '../widgets/Choice.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon, type IconName } from '../widgets/Icon.tsx'
import { StatusDot } from '../widgets/StatusDot.tsx'
import type { PanelState } from './panel-state.ts'
import type { PanelStore } from './panel-store.ts'
import { dragTarget, type PaneRecord, paneTitle, statusOf } from './panes.ts'

const SCROLL_STEP = 180
/** A press that moves less than this is a click. */
const DRAG_SLOP = 4

interface TabStripProps {
  readonly store: PanelStore
  readonly state: PanelState
}

/** One tab for each terminal. They are ordered by dragging, and scroll where they find no room. */
export function TabStrip({ store, state }: TabStripProps) {
  const { panes, selectedId } = state
  const strip = useRef<HTMLDivElement>(null)
  const [hidden, setHidden] = useState({ before: false, after: false })
  const [draggedId, setDraggedId] = useState('')
  const hasDragged = useRef(false)

  const measure = useCallback(() => {
    const tabs = strip.current
    if (!tabs) return
    const before = tabs.scrollLeft > 0
    const after = tabs.scrollWidth - tabs.clientWidth - tabs.scrollLeft > 1
    setHidden((known) => (known.before === before && known.after === after ? known : { before, after }))
  }, [])
  useEffect(() => {
    const tabs = strip.current
    if (!tabs) return
    // The selected tab stays in sight, also when the window becomes narrower.
    const showSelected = () => {
      const tab = tabs.querySelector(`[data-session="${CSS.escape(selectedId)}"]`)
      tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
      measure()
    }
    const observer = new ResizeObserver(showSelected)
    observer.observe(tabs)
    return () => observer.disconnect()
  }, [selectedId, measure])
  useEffect(measure)

  function startDrag(event: PointerEvent, { sessionId }: PaneRecord) {
    hasDragged.current = false
    if (event.button !== 0 || (event.target as Element).closest('.tab__close')) return
    const startX = event.clientX
    const move = ({ clientX }: globalThis.PointerEvent) => {
      if (!hasDragged.current && Math.abs(clientX - startX) < DRAG_SLOP) return
      hasDragged.current = true
      setDraggedId(sessionId)
      const tabs = [...(strip.current?.querySelectorAll('.tab') ?? [])].map((tab) => tab.getBoundingClientRect())
      const from = store.state().panes.findIndex((pane) => pane.sessionId === sessionId)
      store.movePane(from, dragTarget(tabs, from, clientX))
    }
    const end = () => {
      window.removeEventListener('pointermove', move)
      setDraggedId('')
    }
    window.addEventListener('pointermove', move)
    window.addEventListener('pointerup', end, { once: true })
    window.addEventListener('pointercancel', end, { once: true })
  }

  function onKeyDown(event: KeyboardEvent) {
    const at = panes.findIndex((pane) => pane.sessionId === selectedId)
    const next = tabAfterKey(event.key, panes, at)
    if (next) {
      event.preventDefault()
      store.mark(next.sessionId)
      strip.current?.querySelector<HTMLElement>(`[data-session="${CSS.escape(next.sessionId)}"]`)?.focus()
    } else if (event.key === 'Enter' || event.key === ' ') {
      event.preventDefault()
      store.select(selectedId)
    } else if (event.key === 'Delete') store.closePane(selectedId)
  }

  const scrollButton = (icon: IconName, label: string, left: number) => (
    <IconButton
      className={classNames('tabstrip__more', left < 0 && 'tabstrip__more--back')}
      icon={icon}
      iconSize={14}
      label={label}
      tabIndex={-1}
      onClick={() => strip.current?.scrollBy({ left, behavior: 'smooth' })}
    />
  )

  return (
    <div className="tabstrip">
      <div
        ref={strip}
        className={classNames('tabstrip__tabs', hidden.before && 'has-before', hidden.after && 'has-after')}
        role="tablist"
        aria-label="终端"
        onScroll={measure}
        onKeyDown={onKeyDown}
      >
        {panes.map((pane, index) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the tab list handles the keys
          <div
            key={pane.sessionId}
            data-session={pane.sessionId}
            className={classNames('tab', pane.sessionId === draggedId && 'is-drag')}
            role="tab"
            aria-selected={pane.sessionId === selectedId}
            tabIndex={pane.sessionId === selectedId ? 0 : -1}
            title={[pane.cwd, 'Ctrl+Tab 切换终端'].filter(Boolean).join('\n')}
            aria-keyshortcuts="Control+Tab"
            onPointerDown={(event) => startDrag(event, pane)}
            onClick={() => {
              if (!hasDragged.current) store.select(pane.sessionId)
            }}
          >
            <StatusDot status={statusOf(pane)} />
            <PresetTypeIcon type={pane.kind} />
            <span className="cut">{paneTitle(pane) || `终端${index + 1}`}</span>
            {pane.permMode === 'auto' ? <Icon name="shield-check" size={12} className="is-auto" /> : null}
            {pane.gridExcluded ? <Icon name="ban" size={12} className="is-out" /> : null}
            <button
              type="button"
              className="tab__close"
              tabIndex={-1}
              aria-label="关闭"
              onClick={(event) => {
                event.stopPropagation()
                store.closePane(pane.sessionId, event.detail)
              }}
            >
              <Icon name="close" size={12} />
            </button>
          </div>
        ))}
      </div>
      {hidden.before ? scrollButton('chevron-left', '向左滚动', -SCROLL_STEP) : null}
      {hidden.after ? scrollButton('chevron-right', '向右滚动', SCROLL_STEP) : null}
    </div>
  )
}
