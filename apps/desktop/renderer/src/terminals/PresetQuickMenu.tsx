import type { SessionPreset } from '@kelvaron/shared'
import { type MouseEvent, type ReactNode, type RefObject, useState } from 'react'
import { PresetTypeIcon } from '../presets/PresetTypeIcon.tsx'
import { frequentPresets } from '../presets/preset-freq.ts'
import { presetSubtitle, sortPresetSessions } from '../presets/preset-types.ts'
import { IconButton } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { Menu } from '../widgets/Menu.tsx'
import type { PanelState } from './panel-state.ts'
import type { PanelStore } from './panel-store.ts'

interface PresetQuickMenuProps {
  readonly store: PanelStore
  readonly state: PanelState
  readonly anchorRef: RefObject<HTMLElement | null>
  readonly onClose: () => void
}

/** With Ctrl, a click on a Mac opens the context menu. */
const PICK_KEY = navigator.platform.startsWith('Mac') ? '⌘' : 'Ctrl'

/** Under its button, and never taller than the terminals below it. */
const placeUnder = (anchor: DOMRect) => ({
  left: Math.max(8, Math.min(anchor.right - 120, innerWidth - 300)),
  top: anchor.bottom + 6,
  maxHeight: `max(60px, calc(100vh - ${anchor.bottom + 6 + 16}px))`,
})

/** Opens presets with one click, or several at once. */
export function PresetQuickMenu({ store, state, anchorRef, onClose }: PresetQuickMenuProps) {
  const { presets: groups, presetUses } = state
  const [picked, setPicked] = useState<ReadonlySet<string>>(new Set())
  const frequent = frequentPresets(presetUses, groups)
  const hasPresets = groups.some(({ sessions }) => sessions.length > 0)

  function open(presets: readonly SessionPreset[]) {
    onClose()
    void store.openPresets(presets)
  }

  /** With a selection, every open button opens the selection. */
  function openButton(presets: readonly SessionPreset[], title: string) {
    const isPicked = picked.size > 0
    const chosen = groups.flatMap((group) => sortPresetSessions(group).filter(({ id }) => picked.has(id)))
    return (
      <IconButton
        size="s"
        icon="play"
        label={isPicked ? `打开选中的 ${picked.size} 个会话` : title}
        on={isPicked}
        onClick={() => open(isPicked ? chosen : presets)}
      />
    )
  }

  function row(preset: SessionPreset, name: ReactNode) {
    const isPicked = picked.has(preset.id)
    const place = preset.type === 'ssh' ? '' : preset.cwd || '（默认目录）'
    return (
      <button
        type="button"
        className="menu__item"
        role="menuitemcheckbox"
        aria-checked={isPicked}
        title={`${presetSubtitle(preset)}\n${place}\n单击打开 · ${PICK_KEY}+单击多选`}
        onClick={(event: MouseEvent) => {
          if (!event.ctrlKey && !event.metaKey) open([preset])
          else setPicked(new Set(isPicked ? [...picked].filter((id) => id !== preset.id) : [...picked, preset.id]))
        }}
      >
        <PresetTypeIcon type={preset.type} size={14} />
        <span className="cut grow">{name}</span>
        {isPicked ? <Icon name="check" size={14} /> : null}
      </button>
    )
  }

  return (
    <Menu label="快速打开会话" className="quick" anchorRef={anchorRef} onClose={onClose} placeAt={placeUnder}>
      {frequent.length > 0 ? (
        <div className="quick__head">
          <span className="cut grow">常用会话</span>
          {openButton(
            frequent.map(({ preset }) => preset),
            `打开全部常用会话（${frequent.length} 个）`,
          )}
        </div>
      ) : null}
      {frequent.map(({ preset, group }) => (
        <div key={preset.id} className="quick__row">
          {row(
            preset,
            <>
              <span className="dim">{group} · </span>
              {preset.name}
            </>,
          )}
          <IconButton
            size="s"
            icon="close"
            iconSize={12}
            label="从常用会话里移除"
            onClick={() => store.forgetPresetUse(preset.id)}
          />
        </div>
      ))}
      {hasPresets ? null : <p className="menu__head">暂无预设会话，点左侧「会话」先添加</p>}
      {groups.map((group) => (
        <div key={group.id}>
          <div className="quick__head">
            <span className="cut grow">{group.name}</span>
            {group.sessions.length > 0
              ? openButton(sortPresetSessions(group), `打开「${group.name}」全部 ${group.sessions.length} 个会话`)
              : null}
          </div>
          {group.sessions.length === 0 ? <p className="menu__head">（空）</p> : null}
          {sortPresetSessions(group).map((preset) => (
            <div key={preset.id} className="quick__row">
              {row(preset, preset.name)}
            </div>
          ))}
        </div>
      ))}
      {hasPresets ? <p className="quick__hint">{PICK_KEY} + 单击可多选，点分组行 ▶ 一次打开</p> : null}
    </Menu>
  )
}
