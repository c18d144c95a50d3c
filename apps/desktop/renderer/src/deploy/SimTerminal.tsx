/*
 * Shows a live shell in a pane: a header with connection state, login type and recording badge
 * sits above the element that the session draws into. An effect makes one RehearsalSession for a
 * server id; the session sends commands out through onLine and reports changes of state, which are
 * merged into React state and drive the badges. The terminal itself lives outside React's tree,
 * which supplies just its host element. A dead connection isn't retried here: the header offers a
 * button that leaves this to the parent.
 */
import type { DeployServer } from '@kelvaron/shared'
import { useEffect, useRef, useState } from 'react'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { Button } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { RehearsalSession, type RehearsalState, STARTING } from './rehearsal-session.ts'

interface SimTerminalProps {
  readonly server: DeployServer
  /** Hears each command that the remote shell was given. */
  readonly onLine: (command: string) => void
  readonly onReconnect: () => void
  readonly onClose: () => void
}

/** A live terminal on a server that takes notes. One connection for each server id; a new key makes a new one. */
export function SimTerminal({ server, onLine, onReconnect, onClose }: SimTerminalProps) {
  const host = useRef<HTMLDivElement>(null)
  const [state, setState] = useState(STARTING)
  const tellLine = useStableCallback(onLine)
  // Keeps the newest server record for the effect without making it a dependency. A changed record
  // with the same id leaves the running session alone.
  const opened = useRef(server)
  opened.current = server

  // biome-ignore lint/correctness/useExhaustiveDependencies: another id means another server
  useEffect(() => {
    if (!host.current) return
    // Reports from a session hold only some fields and are merged, so the former server's error or
    // recording mark would stay visible without this reset.
    setState(STARTING)
    const session = new RehearsalSession({
      host: host.current,
      server: opened.current,
      onCommand: tellLine,
      onState: (fields) => setState((now) => ({ ...now, ...fields })),
    })
    // Runs when the id changes and on unmount, so the old session is gone before the next one
    // takes the same host element.
    return () => session.dispose()
  }, [server.id, tellLine])

  return (
    <section
      className="pane coach__term"
      aria-label="演练终端"
      aria-keyshortcuts="Control+F6"
      onKeyDownCapture={(event) => {
        // the terminal takes all other keys for itself
        if (!event.ctrlKey || event.key !== 'F6') return
        // The handler works in the capture phase, so the key is stopped before it gets to the
        // terminal inside.
        event.preventDefault()
        event.stopPropagation()
        // The first button in the pane is 重新连接 while the connection is dead, otherwise 断开.
        event.currentTarget.querySelector('button')?.focus()
      }}
    >
      <header className="pane__head">
        <Connection state={state} server={server} />
        <span className="grow" />
        <LoginBadge server={server} />
        {state.connection === 'on' ? <RecordingBadge {...state} /> : null}
        {state.isPasswordRefused ? (
          <span
            className="badge badge--busy"
            title="已带保存的密码仍被要求输入——密码可能已改或无法解密，请在终端里输入，并到服务器管理里更新"
          >
            ⚠ 免密直连未生效
          </span>
        ) : null}
        {state.connection === 'dead' ? (
          <Button size="s" icon="refresh" onClick={onReconnect}>
            重新连接
          </Button>
        ) : null}
        <Button size="s" look="quiet" title="断开并收起终端" onClick={onClose}>
          断开
        </Button>
      </header>
      <div className="term" ref={host} />
    </section>
  )
}

/**
 * Whatever is neither dead nor connecting counts as connected.
 */
function Connection({ state, server }: { readonly state: RehearsalState; readonly server: DeployServer }) {
  const login = `${server.user}@${server.host}`
  if (state.connection === 'dead') {
    return (
      <>
        <Icon name="x-circle" size={14} className="bad" />
        <span className="cut">{state.error || '连接已断开'}</span>
      </>
    )
  }
  if (state.connection === 'connecting') {
    return (
      <>
        <Icon name="spinner" size={14} spin />
        <span className="cut">正在连接 {login}…</span>
      </>
    )
  }
  return (
    <>
      <span className="dot dot--idle" />
      <span className="cut" title={`${login}:${server.port}`}>
        已连接{' '}
        <span className="mono">
          {login}:{server.port}
        </span>{' '}
        · 右键 / Ctrl+V 粘贴
      </span>
    </>
  )
}

/**
 * A stored password goes before a key: a server with both shows the password badge.
 */
function LoginBadge({ server }: { readonly server: DeployServer }) {
  if (server.sshPasswordEnc) {
    return (
      <span className="badge badge--idle" title="已存密码（本机加密），登录时由主进程解密并自动填入">
        免密直连
      </span>
    )
  }
  if (server.authType === 'key') {
    return (
      <span className="badge badge--idle" title={`使用本机私钥 ${server.keyPath || '(默认)'} 登录`}>
        密钥登录
      </span>
    )
  }
  return (
    <span className="badge" title="该服务器未存密码加密串，需在终端里交互输入密码（可在服务器管理里补存密码）">
      未存密码 · 交互输入
    </span>
  )
}

function RecordingBadge({ isRecording, isHostNew }: Pick<RehearsalState, 'isRecording' | 'isHostNew'>) {
  // An unknown host is dealt with first, since the fingerprint question comes before there is a
  // shell to record.
  if (isHostNew) return <span className="badge badge--busy">第一次连接：核对指纹，没问题就输入 yes 回车</span>
  return isRecording ? (
    <span className="badge badge--idle" title="已进入 shell，敲的每条命令（回车后）都会记录到下方提炼区">
      ● 命令记录中
    </span>
  ) : (
    <span
      className="badge"
      title="还没识别到 shell 提示符——登录完成前敲的命令（含密码）不会被记录；正常提示符出现后自动开始"
    >
      ○ 登录中 · 暂不记录
    </span>
  )
}
