import { Button } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { TitlebarTools } from '../widgets/FrameView.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { useMenu } from '../widgets/Menu.tsx'
import { PresetQuickMenu } from './PresetQuickMenu.tsx'
import type { PanelState } from './panel-state.ts'
import type { PanelStore } from './panel-store.ts'
import { GRID_SIZES, recommendedGrid } from './panes.ts'
import { TabStrip } from './TabStrip.tsx'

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
            title={`${size === recommended ? `当前 ${taking} 个终端参与多窗，推荐 ${size} 窗` : `${size} 窗显示`}（Ctrl+Tab 切换终端）`}
            onClick={({ detail }) => {
              // the second press of a double click would lead back
              if (detail < 2) store.setGridSize(size)
            }}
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
