import type { DeployServer } from '@kelvaron/shared'
import { useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { showToast } from '../widgets/toasts.ts'

interface CoachPasswordBarProps {
  readonly server: DeployServer
  /** With the password, locked away. */
  readonly onSaved: (server: DeployServer) => void
}

/** Offers to keep the password of a server that has none, so that rehearsals and runs log in by themselves. */
export function CoachPasswordBar({ server, onSaved }: CoachPasswordBarProps) {
  const [password, setPassword] = useState('')
  const [isSaving, setIsSaving] = useState(false)
  const [message, setMessage] = useState('')
  if (server.authType !== 'password' || server.sshPasswordEnc) return null

  async function save() {
    if (!password || isSaving) return
    setIsSaving(true)
    setMessage('')
    const sshPasswordEnc = (await callBridge('safeEncrypt', password))?.data
    setIsSaving(false)
    if (!sshPasswordEnc) {
      setMessage('系统的密钥保护当前不可用，密码没有保存')
      return
    }
    setPassword('')
    showToast('已加密保存，正在重连免密直连…')
    onSaved({ ...server, sshPasswordEnc, passwordSet: true })
  }

  return (
    <form
      className="notice notice--busy coach__key"
      onSubmit={(event) => {
        event.preventDefault()
        void save()
      }}
    >
      <Icon name="key" />
      <span>
        该服务器记录里没有密码加密串（免密直连不可用，终端里会要求输密码）。补存一次，以后演练/发布全自动免密：
      </span>
      <span className="line">
        <input
          className="field"
          type="password"
          autoComplete="new-password"
          placeholder="SSH 密码"
          aria-label="SSH 密码"
          value={password}
          onChange={(event) => setPassword(event.target.value)}
        />
        <Button type="submit" busy={isSaving} disabled={!password}>
          {isSaving ? '加密保存中…' : '加密保存并重连'}
        </Button>
      </span>
      {message ? <output className="coach__failure">{message}</output> : null}
    </form>
  )
}
