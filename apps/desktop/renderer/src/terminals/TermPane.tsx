import type { PermMode } from '@kelvaron/shared'
import { memo, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { isComposed } from '../base/composed-key.ts'
import { IDLE_CLOSE_OPTIONS } from '../base/idle-close.ts'
import { plainName, shellExitText } from '../emulator/terminal-rules.ts'
import { TerminalView } from '../emulator/terminal-view.ts'
import { IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon } from '../widgets/Icon.tsx'
import { useFocusReturn } from '../widgets/layers.ts'
import { MenuButton, MenuItem } from '../widgets/Menu.tsx'
import { StatusDot } from '../widgets/StatusDot.tsx'
import { describeChip } from './model-chip.ts'
import type { PanelStore } from './panel-store.ts'
import { agentWithProvider, type PaneRecord, paneTitle, statusOf } from './panes.ts'
import { useProviderList } from './provider-list.ts'
import { TermModelChip } from './TermModelChip.tsx'

interface TermPaneProps {
  readonly store: PanelStore
  readonly pane: PaneRecord
  /** The group of the terminal's preset; empty without one. */
  readonly groupLabel: string
  readonly visible: boolean
  /** Marked as the selected one of the grid. */
  readonly selected: boolean
  /** Not 0: the terminal has the keyboard; takes it again when the number changes. */
  readonly focusTurn: number
  readonly unsavedToGroup: boolean
  readonly onSaveToGroup: (pane: PaneRecord) => void
  readonly onReport: (sessionId: string) => void
}

/** One terminal: its header and, below, the view of its session. */
export const TermPane = memo(function TermPane(props: TermPaneProps) {
  const { store, pane, groupLabel, visible, selected, focusTurn } = props
  const { sessionId, kind } = pane
  const status = statusOf(pane)
  const cli = agentWithProvider(pane)
  const body = useRef<HTMLDivElement>(null)
  const view = useRef<TerminalView>(null)
  const [phoneWidth, setPhoneWidth] = useState(false)
  const [areModelsOpen, setAreModelsOpen] = useState(false)
  const latest = useRef({ pane, groupLabel, focusTurn })
  latest.current = { pane, groupLabel, focusTurn }

  useEffect(() => {
    const host = body.current
    if (!host) return
    const { pane: first, groupLabel: group } = latest.current
    const terminal = new TerminalView({
      host,
      cols: first.cols,
      rows: first.rows,
      isOwnWidth: first.cols !== undefined && first.cols === first.ownCols,
      program: first.kind === 'cli' ? 'agent' : 'any',
      send: (data) => store.typedInto(sessionId, data),
      resize: ({ cols, rows }, isForPhone) => {
        if (!isForPhone) store.changePane(sessionId, { ownCols: cols })
        void callBridge('shellResize', sessionId, cols, rows)
      },
      onPhoneWidth: setPhoneWidth,
      onShown: () => {
        if (latest.current.focusTurn > 0) takeFocus(terminal)
      },
    })
    view.current = terminal
    const title = plainName(`${group && `${group} > `}${paneTitle(first)}`)
    terminal.write(`  \x1b[1;36m${title}\x1b[0m \x1b[90m· ${plainName(first.cwd)}\x1b[0m\r\n`)
    const early = store.output.attach(sessionId, (data) => terminal.write(data))
    if (early) terminal.write(early)
    else if (early === undefined) void terminal.replay(callBridge('shellReplayTape', sessionId))
    return () => {
      store.output.detach(sessionId)
      terminal.dispose()
      view.current = null
    }
  }, [store, sessionId])

  useEffect(() => {
    if (focusTurn > 0 && view.current) takeFocus(view.current)
  }, [focusTurn])

  useBridgeEvent('onShellResized', (event) => {
    if (event.sessionId === sessionId) view.current?.sessionResized(event)
  })
  useBridgeEvent('onShellExit', (event) => {
    if (event.sessionId === sessionId) {
      view.current?.write(`\r\n\x1b[33m[进程退出${shellExitText(event.code)}，按 Enter 重新打开]\x1b[0m\r\n`)
    }
  })

  return (
    <section
      className={classNames('pane', selected && 'is-selected', status === 'asking' && 'pane--wait')}
      aria-label={paneTitle(pane)}
      aria-keyshortcuts="Control+Tab Control+F6"
      hidden={!visible}
      onMouseDownCapture={({ currentTarget }) => {
        if (!currentTarget.contains(document.activeElement)) store.select(sessionId)
      }}
    >
      <header className="pane__head">
        <StatusDot status={status} />
        <PaneTitle
          pane={pane}
          groupLabel={groupLabel}
          onRename={(label) => store.rename(sessionId, label)}
          onEnter={() => view.current?.focus()}
        />
        {pane.summary ? (
          <span className="pane__task cut" title={`任务：${pane.summary}`}>
            {pane.summary}
          </span>
        ) : null}
        <div className="pane__tools">
          {props.unsavedToGroup ? (
            <button
              type="button"
              className="badge badge--line pane__save"
              title="这个终端还没保存到分组——点此保存，下次能在会话列表里一键打开（AI CLI、执行目录、授权模式会自动带好）"
              onClick={() => props.onSaveToGroup(pane)}
            >
              未保存
            </button>
          ) : null}
          {cli ? (
            <TermModelChip
              cli={cli}
              providerId={pane.providerId}
              effectiveProviderId={pane.effectiveProviderId}
              busy={status === 'busy'}
              configPending={pane.configPending}
              onApply={(providerId, now) => store.applyPaneProvider(sessionId, providerId, now)}
              isOpen={areModelsOpen}
              onOpen={setAreModelsOpen}
            />
          ) : null}
          {kind === 'cli' ? (
            <IconButton
              size="s"
              icon="report"
              label="编程报告"
              title="编程报告 — 当前会话到此刻的统计与任务清单"
              onClick={() => props.onReport(sessionId)}
            />
          ) : null}
          <IconButton
            size="s"
            icon="folder"
            label="打开目录"
            title={pane.cwd ? `在文件管理器中打开 ${pane.cwd}` : '远程会话没有本地目录'}
            disabled={!pane.cwd}
            onClick={() => void callBridge('shellOpenFolder', pane.cwd)}
          />
          <PaneMenu
            store={store}
            pane={pane}
            phoneWidth={phoneWidth}
            onPhoneWidth={(isOn) => view.current?.setPhoneWidth(isOn)}
            onModels={() => setAreModelsOpen(true)}
          />
          <IconButton
            size="s"
            icon="close"
            label="关闭"
            onClick={(event) => store.closePane(sessionId, event.detail)}
          />
        </div>
      </header>
      <div
        className="term"
        ref={body}
        onKeyDownCapture={({ nativeEvent }) => {
          // the task queue waits for whoever writes, also while an input method still has the letters
          if (isComposed(nativeEvent)) store.typedInto(sessionId, '')
        }}
      />
    </section>
  )
})

/** Not from somebody who is writing elsewhere or has a dialog or menu open. */
function takeFocus(view: TerminalView): void {
  const holder = document.activeElement
  const taker = holder?.closest('[role="dialog"], [data-sf-menu], input, [contenteditable="true"]')
  // the name field of a pane that has just been hidden holds it until the page is drawn
  if (!taker?.checkVisibility()) view.focus()
}

interface PaneTitleProps {
  readonly pane: PaneRecord
  readonly groupLabel: string
  readonly onRename: (label: string) => void
  /** Takes the keyboard: whoever has named a terminal goes on in it. */
  readonly onEnter: () => void
}

function PaneTitle({ pane, groupLabel, onRename, onEnter }: PaneTitleProps) {
  const title = paneTitle(pane)
  const [draft, setDraft] = useState<string | null>(null)
  const field = useRef<HTMLInputElement>(null)
  const isEditing = draft !== null
  useFocusReturn(isEditing)
  useLayoutEffect(() => {
    if (isEditing) field.current?.select()
  }, [isEditing])

  function commit() {
    const label = draft?.trim()
    if (label && label !== title) onRename(label)
    setDraft(null)
  }

  return (
    <>
      <h2 className="pane__title" hidden={isEditing}>
        <button type="button" title="重命名（Ctrl+F6 从终端移到这里，再按回到终端）" onClick={() => setDraft(title)}>
          {groupLabel ? <span className="cut">{groupLabel} &gt; </span> : null}
          <span className="cut">{title}</span>
          <Icon name="pencil" size={12} />
        </button>
      </h2>
      {isEditing ? (
        <input
          ref={field}
          className="pane__rename"
          aria-label="终端名称"
          value={draft}
          onChange={(event) => setDraft(event.target.value)}
          onBlur={commit}
          onKeyDown={(event) => {
            if (isComposed(event.nativeEvent)) return
            if (event.key === 'Escape') setDraft(null)
            if (event.key !== 'Enter') return
            // the terminal would take the press for its own
            event.preventDefault()
            onEnter()
          }}
        />
      ) : null}
    </>
  )
}

const PERM_MODES: readonly { mode: PermMode; label: string; note: string }[] = [
  { mode: 'confirm', label: '用户确认', note: '弹出卡片 + 手机推送' },
  { mode: 'auto', label: '自动确认', note: '权限提示自动批准' },
  { mode: 'off', label: '不监控', note: '忽略 CLI 权限提示' },
]

interface PaneMenuProps {
  readonly store: PanelStore
  readonly pane: PaneRecord
  readonly phoneWidth: boolean
  readonly onPhoneWidth: (isOn: boolean) => void
  readonly onModels: () => void
}

function PaneMenu({ store, pane, phoneWidth, onPhoneWidth, onModels }: PaneMenuProps) {
  const list = useProviderList()
  const { sessionId, permMode, idleTimeoutMs, doneNotify, gridExcluded = false } = pane
  const cli = agentWithProvider(pane)
  return (
    <MenuButton
      icon="settings"
      label="终端设置"
      title="终端设置 — 屏幕模式 / 授权 / 多屏显示 / 闲置超时 / 执行完提示 / 重启终端"
    >
      {cli ? (
        <MenuItem icon="model" note={describeChip(list, { ...pane, cli }).text} onSelect={onModels}>
          本终端模型
        </MenuItem>
      ) : null}
      <p className="menu__head">屏幕模式</p>
      <MenuItem stay icon="desktop" checked={!phoneWidth} onSelect={() => onPhoneWidth(false)}>
        桌面屏宽
      </MenuItem>
      <MenuItem stay icon="phone" checked={phoneWidth} onSelect={() => onPhoneWidth(true)}>
        手机屏宽
      </MenuItem>
      <p className="menu__head">CLI 授权</p>
      {PERM_MODES.map(({ mode, label, note }) => (
        <MenuItem
          key={mode}
          checked={permMode === mode}
          note={note}
          onSelect={() => store.setPermMode(sessionId, mode)}
        >
          {label}
        </MenuItem>
      ))}
      <p className="menu__head">多屏显示</p>
      <MenuItem
        stay
        checked={!gridExcluded}
        note={gridExcluded ? '多窗布局不显示（点击恢复）' : '点击后多窗布局跳过本终端'}
        onSelect={() => store.toggleGridExcluded(sessionId)}
      >
        {gridExcluded ? '已排除' : '参与中'}
      </MenuItem>
      <p className="menu__head">执行完提示</p>
      <MenuItem
        stay
        checked={doneNotify}
        note={doneNotify ? '任务完成弹右下角通知' : '点击开启完成通知'}
        onSelect={() => store.setDoneNotify(sessionId, !doneNotify)}
      >
        {doneNotify ? '已开启' : '已关闭'}
      </MenuItem>
      <p className="menu__head">闲置自动关闭</p>
      {IDLE_CLOSE_OPTIONS.map(({ ms, label }) => (
        <MenuItem key={ms} checked={idleTimeoutMs === ms} onSelect={() => store.setIdleTimeout(sessionId, ms)}>
          {label}
        </MenuItem>
      ))}
      <p className="menu__head">终端</p>
      <MenuItem
        icon="refresh"
        note="超时/退出后一键重新打开"
        title="重启终端（超时/退出后可一键重新打开，保持原配置）"
        onSelect={() => void store.restartTerminal(sessionId)}
      >
        重启终端
      </MenuItem>
    </MenuButton>
  )
}
