import { findPreset, groupOfPreset } from '@kelvaron/shared'
import { Button } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { Lines } from '../widgets/Lines.tsx'
import type { PanelState } from './panel-state.ts'
import type { PanelStore } from './panel-store.ts'
import { type PaneRecord, visiblePanes } from './panes.ts'
import { TermPane } from './TermPane.tsx'

interface TermGridProps {
  readonly store: PanelStore
  readonly state: PanelState
  readonly onNew: () => void
  readonly onPresets: () => void
  readonly onSaveToGroup: (pane: PaneRecord) => void
  readonly onReport: (sessionId: string) => void
}

/** All terminals, in tabs or in a grid. Those that are not shown are only hidden and lose nothing. */
export function TermGrid({ store, state, onNew, onPresets, onSaveToGroup, onReport }: TermGridProps) {
  const { isListed, panes, gridSize, selectedId, presets, presetsLoaded, focusId, focusTurn } = state
  if (panes.length === 0) {
    return (
      <div className="start">
        <Lines />
        {isListed ? (
          <>
            <b aria-hidden="true">
              &gt;<i>_</i>
            </b>
            <p>
              点击「
              <button type="button" onClick={onNew}>
                新建
              </button>
              」或「
              <button type="button" onClick={onPresets}>
                会话
              </button>
              」打开终端
            </p>
          </>
        ) : null}
      </div>
    )
  }
  const visible = visiblePanes(panes, gridSize, selectedId)
  return (
    <div className={`panes panes--${gridSize}`}>
      {panes.map((pane) => {
        const isSelected = pane.sessionId === selectedId
        return (
          <TermPane
            key={pane.sessionId}
            store={store}
            pane={pane}
            groupLabel={groupOfPreset(presets, pane.presetId)?.name ?? pane.group ?? ''}
            visible={visible.includes(pane.sessionId)}
            selected={gridSize !== 0 && isSelected}
            focusTurn={pane.sessionId === focusId ? focusTurn : 0}
            unsavedToGroup={!pane.presetId || (presetsLoaded && !findPreset(presets, pane.presetId))}
            onSaveToGroup={onSaveToGroup}
            onReport={onReport}
          />
        )
      })}
      {visible.length === 0 ? (
        <div className="start start--out">
          <Icon name="ban" size={24} />
          <p>所有终端都被设为「不参与多屏显示」</p>
          <Button onClick={() => store.includeAllInGrid()}>全部恢复显示</Button>
        </div>
      ) : null}
    </div>
  )
}
