import { type KeyboardEvent, type PointerEvent, useCallback, useEffect, useRef, useState } from 'react'
import { TitlebarTools } from '../app/frame-view.tsx'
import { Button, IconButton } from '../widgets/button.tsx'
import { tabAfterKey } from '../widgets/choice.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon, type IconName } from '../widgets/icon.tsx'
import { useMenu } from '../widgets/menu.tsx'
import { PresetQuickMenu } from './PresetQuickMenu.tsx'
import { type PanelState, statusOf } from './panel-state.ts'
import type { PanelStore } from './panel-store.ts'
import { dragTarget, GRID_SIZES, type PaneRecord, paneTitle, recommendedGrid } from './panes.ts'
import { PresetTypeIcon } from './preset-type-icon.tsx'
import { StatusDot } from './status-dot.tsx'

interface TermTabsProps {
  readonly store: PanelStore
  readonly state: PanelState
  readonly presetsOpen: boolean
  readonly onNew: () => void
  readonly onPresets: () => void
}

/** The terminal view's tools in the title bar: opening, the tabs, the grid. */
export function TermTabs({ store, state, presetsOpen, onNew, onPresets }: TermTabsProps) {
  const { panes, gridSize } = state
  const { open: menuOpen, button: menuButton, menu } = useMenu()
  const taking = panes.filter((pane) => !pane.gridExcluded).length
  const recommended = recommendedGrid(taking)

  return (
    <TitlebarTools>
      <Button size="s" look="quiet" icon="plus" fold title="新建终端：选择路径 + 类型" onClick={onNew}>
        新建
      </Button>
      <span className="split">
        <Button
          size="s"
          look="quiet"
          icon="sessions"
          fold
          on={presetsOpen}
          title="会话管理 — 分组与预设会话"
          onClick={() => {
            menu.onClose()
            onPresets()
          }}
        >
          会话
        </Button>
        <button
          type="button"
          className={classNames('btn btn--s btn--quiet', menuOpen && 'is-on')}
          title="快速打开会话"
          aria-label="快速打开会话"
          {...menuButton}
        >
          <Icon name="chevron-down" size={12} />
        </button>
      </span>
      {menuOpen ? <PresetQuickMenu store={store} state={state} {...menu} /> : null}
      <span className="sep" />
      {gridSize === 0 && panes.length > 0 ? <TabStrip store={store} state={state} /> : <span className="grow" />}
      <span className="gridbtns">
        {GRID_SIZES.map((size) => (
          <Button
            key={size}
            size="s"
            look="quiet"
            icon={`grid-${size}`}
            on={gridSize === size}
            aria-pressed={gridSize === size}
            className={classNames(size === recommended && 'is-rec')}
            title={size === recommended ? `当前 ${taking} 个终端参与多窗，推荐 ${size} 窗` : `${size} 窗显示`}
            onClick={() => store.setGridSize(size)}
          >
            {size}窗
          </Button>
        ))}
      </span>
      <span className="sep" />
      <Button
        size="s"
        look="quiet"
        icon="close-all"
        fold
        title="全关"
        disabled={panes.length === 0}
        onClick={() => store.closeAllPanes()}
      >
        全关
      </Button>
    </TitlebarTools>
  )
}

const SCROLL_STEP = 180
/** A press that moves less than this is a click. */
const DRAG_SLOP = 4

function TabStrip({ store, state }: Pick<TermTabsProps, 'store' | 'state'>) {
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
            title={pane.cwd}
            onPointerDown={(event) => startDrag(event, pane)}
            onClick={() => {
              if (!hasDragged.current) store.select(pane.sessionId)
            }}
          >
            <StatusDot status={statusOf(state, pane)} />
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
                store.closePane(pane.sessionId)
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
