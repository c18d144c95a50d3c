import type { ProviderPublicView, ProviderTemplate } from '@kelvaron/shared'
import { useEffect, useId, useState } from 'react'
import { askBridge, callBridge } from '../base/bridge.ts'
import { isComposed } from '../base/composed-key.ts'
import { IconButton } from '../widgets/Button.tsx'
import { bridgeErrorText } from './provider-rules.ts'

interface KeyFieldProps {
  readonly entry: ProviderPublicView | undefined
  readonly template: ProviderTemplate | undefined
  readonly value: string
  readonly canKeepKeys: boolean
  readonly onText: (text: string) => void
  /** The stored key, for a field in which nothing was typed meanwhile. */
  readonly onReveal: (key: string) => void
  readonly onEnter: () => void
}

/** The key, masked until the user wants to see it. */
export function KeyField({ entry, template, value, canKeepKeys, onText, onReveal, onEnter }: KeyFieldProps) {
  const id = useId()
  const [isShown, setIsShown] = useState(false)
  const [isRevealing, setIsRevealing] = useState(false)
  const [error, setError] = useState('')

  async function reveal() {
    if (!entry?.hasKey || value.trim() !== '') return
    setIsRevealing(true)
    setError('')
    const { answer, failure } = await askBridge('cliProviderRevealKey', entry.id)
    if (answer?.ok) onReveal(answer.apiKey ?? '')
    else setError(answer ? answer.error || '读取已存密钥失败' : `读取已存密钥失败：${bridgeErrorText(failure)}`)
    setIsRevealing(false)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, for the entry that the dialog was opened with
  useEffect(() => void reveal(), [])

  const keyPage = template?.apiKeyUrl
  return (
    <div>
      <div className="label label--line">
        <label htmlFor={id}>
          API Key
          {entry?.hasKey ? <small>（已配置）</small> : null}
        </label>
        {keyPage ? (
          <button
            type="button"
            className="link cut"
            title={keyPage}
            onClick={() => void callBridge('shellOpenExternal', keyPage)}
          >
            获取 {template.label} API Key ↗
          </button>
        ) : null}
      </div>
      <div className="fieldbox">
        <input
          id={id}
          type={isShown ? 'text' : 'password'}
          className={isShown ? 'mono' : undefined}
          autoComplete="off"
          spellCheck={false}
          value={value}
          placeholder={entry ? '已保存，留空不改' : '请输入 API Key'}
          onChange={(event) => {
            setError('')
            onText(event.target.value)
          }}
          onKeyDown={(event) => {
            if (event.key === 'Enter' && !isComposed(event.nativeEvent)) onEnter()
          }}
        />
        <IconButton
          size="s"
          icon={isShown ? 'eye-off' : 'eye'}
          label={isShown ? '隐藏密钥' : '显示明文'}
          busy={isRevealing}
          onClick={() => {
            if (!isShown) void reveal()
            setIsShown(!isShown)
          }}
        />
      </div>
      {canKeepKeys ? null : <p className="hint hint--bad">系统安全存储不可用：可保存条目，但无法写入 API Key</p>}
      {error ? (
        <p className="hint hint--bad" role="alert">
          {error}
        </p>
      ) : null}
    </div>
  )
}
