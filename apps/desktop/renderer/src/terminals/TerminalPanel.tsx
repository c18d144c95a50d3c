import './terminals.css'
import { makePresetId } from '@kelvaron/shared'
import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { useBridgeEvent } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { PresetManagerDialog } from '../presets/PresetManagerDialog.tsx'
import { type PresetForm, presetDraftFromSession } from '../presets/preset-form.ts'
import { ConfirmDialog } from '../widgets/Dialog.tsx'
import type { ViewProps } from '../widgets/FrameView.tsx'
import { keepKeyboard } from '../widgets/keep-keyboard.ts'
import { NewTerminalDialog } from './NewTerminalDialog.tsx'
import { PanelStore } from './panel-store.ts'
import { type PaneRecord, paneTitle } from './panes.ts'
import { TermGrid } from './TermGrid.tsx'
import { TermTabs } from './TermTabs.tsx'

type TerminalPanelProps = Pick<ViewProps, 'onActiveChange' | 'onConvertToSchedule' | 'onGoto' | 'onReport'>

/** The terminal view of the main window. It stays for the life of the page; other views only hide it. */
export function TerminalPanel({ onActiveChange, onConvertToSchedule, onGoto, onReport }: TerminalPanelProps) {
  const [store] = useState(() => new PanelStore())
  const state = useSyncExternalStore(store.subscribe, store.state)
  const panel = useRef<HTMLDivElement>(null)
  const [isChoosing, setIsChoosing] = useState(false)
  const [arePresetsOpen, setArePresetsOpen] = useState(false)
  /** The terminal that is being saved as a preset. */
  const [saving, setSaving] = useState<{ sessionId: string; form: PresetForm } | null>(null)

  useEffect(() => store.start(), [store])

  const hasPanes = state.panes.length > 0
  const cutOff = state.panes.filter((pane) => state.closing?.atWork.includes(pane.sessionId))
  const tellActive = useStableCallback(onActiveChange)
  useEffect(() => tellActive(hasPanes), [tellActive, hasPanes])
  useBridgeEvent('onTaskWindowConvertSchedule', (draft) => {
    if (draft.items.length > 0) onConvertToSchedule(draft)
  })

  // Whoever has only a keyboard gets from terminal to terminal, out of one and back: it takes all other keys for itself.
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (!event.ctrlKey || (event.key !== 'Tab' && event.key !== 'F6')) return
      const target = event.target as Element
      if (!panel.current?.checkVisibility() || target.closest('[role="dialog"], [data-sf-menu]')) return
      event.preventDefault()
      event.stopPropagation()
      if (event.key === 'Tab') store.selectNeighbour(event.shiftKey ? -1 : 1)
      else if (target.closest('.term')) target.closest('.pane')?.querySelector('button')?.focus()
      else store.select(store.state().selectedId)
    }
    window.addEventListener('keydown', onKeyDown, true)
    return () => window.removeEventListener('keydown', onKeyDown, true)
  }, [store])

  const saveToGroup = useCallback(
    (pane: PaneRecord) => {
      const first = { id: makePresetId('g'), name: '默认分组', sessions: [] }
      store.editPresets((groups) => (groups.length > 0 ? groups : [first]))
      setSaving({ sessionId: pane.sessionId, form: presetDraftFromSession(pane, store.state().presets[0]?.id ?? '') })
      setArePresetsOpen(true)
    },
    [store],
  )
  const closePresets = useCallback(() => {
    setArePresetsOpen(false)
    setSaving(null)
  }, [])
  const openNew = useCallback(() => setIsChoosing(true), [])
  const openPresets = useCallback(() => setArePresetsOpen(true), [])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only decides who gets the keyboard
    <div ref={panel} className="termpanel" onMouseDown={keepKeyboard}>
      <TermTabs store={store} state={state} presetsOpen={arePresetsOpen} onNew={openNew} onPresets={openPresets} />
      <TermGrid
        store={store}
        state={state}
        onNew={openNew}
        onPresets={openPresets}
        onSaveToGroup={saveToGroup}
        onReport={onReport}
      />
      {isChoosing ? (
        <NewTerminalDialog
          store={store}
          onClose={() => setIsChoosing(false)}
          onModels={() => {
            setIsChoosing(false)
            onGoto('model')
          }}
        />
      ) : null}
      {cutOff.length > 0 ? (
        <ConfirmDialog
          title="终端里的 AI CLI 还在执行"
          confirm="关闭"
          danger
          onConfirm={() => store.answerClosing(true)}
          onClose={() => store.answerClosing(false)}
        >
          <p>关闭会中断：{cutOff.map((pane) => paneTitle(pane)).join('、')}</p>
        </ConfirmDialog>
      ) : null}
      <PresetManagerDialog
        open={arePresetsOpen}
        presets={state.presets}
        onChange={store.editPresets}
        onOpenPreset={(preset) => {
          closePresets()
          void store.openPreset(preset)
        }}
        initialDraft={saving?.form}
        onSessionCreated={(preset) => {
          if (!saving) return
          store.bindPreset(saving.sessionId, preset.id)
          closePresets()
        }}
        onClose={closePresets}
      />
    </div>
  )
}
