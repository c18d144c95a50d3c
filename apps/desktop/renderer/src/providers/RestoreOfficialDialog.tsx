import { type CliKind, factsOf, type ProviderListAnswer, type ProviderSwitchStatus } from '@kelvaron/shared'
import { Fragment, type ReactNode, useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Dialog } from '../widgets/Dialog.tsx'
import { bridgeErrorText, CLI_TABS, hasForeign, labelOf, restorableKinds } from './provider-rules.ts'

const BADGES: Readonly<Record<ProviderSwitchStatus, ReactNode>> = {
  active: <span className="badge badge--accent">启用中</span>,
  external: <span className="badge badge--busy">被外部覆盖</span>,
  off: <span className="badge badge--plain">未启用</span>,
}

interface RestoreOfficialDialogProps {
  readonly data: ProviderListAnswer
  readonly onClose: () => void
  /** Also called when the dialog was closed before the end. */
  readonly onRestored: (ok: boolean, text: string) => void
}

/** Gives agents their own settings back. */
export function RestoreOfficialDialog({ data, onClose, onRestored }: RestoreOfficialDialogProps) {
  const restorable = restorableKinds(data)
  const [ticked, setTicked] = useState<readonly CliKind[]>(restorable)
  const [isRestoring, setIsRestoring] = useState(false)
  const [lines, setLines] = useState<readonly string[]>()
  const chosen = restorable.filter((cli) => ticked.includes(cli))
  const isDone = lines !== undefined

  async function restore() {
    if (isRestoring) return
    setIsRestoring(true)
    const results = await restoreAll(chosen)
    const texts = results.map(({ text }) => text)
    setLines(texts)
    setIsRestoring(false)
    onRestored(
      results.every(({ ok }) => ok),
      texts.join('\n'),
    )
  }

  return (
    <Dialog
      title="恢复官方配置"
      width={480}
      onClose={onClose}
      footer={
        isDone || restorable.length === 0 ? (
          <Button size="l" look={isDone ? 'primary' : 'default'} onClick={onClose}>
            {isDone ? '完成' : '关闭'}
          </Button>
        ) : (
          <>
            <Button size="l" disabled={isRestoring} onClick={onClose}>
              取消
            </Button>
            <Button
              size="l"
              look="primary"
              busy={isRestoring}
              disabled={chosen.length === 0}
              onClick={() => void restore()}
            >
              {isRestoring ? '恢复中…' : `恢复选中的 ${chosen.length} 项`}
            </Button>
          </>
        )
      }
    >
      <p className="hint">
        回滚我们写入的键与配置段；被其他工具改过的键会跳过、在结果里点名。改动前自动备份（.kelvaron-bak-*，留最近 5
        份）。接着用供应商聊过的 Claude Code 对话时，先用 /model 重新选一次模型。
      </p>
      {restorable.length === 0 && !isDone ? (
        <p className="hint">当前没有可恢复项：四个 CLI 都没有我们写入的配置在生效。</p>
      ) : null}
      <div className="options">
        {CLI_TABS.map(({ key, label }) => {
          const isRestorable = restorable.includes(key)
          const isForeign = hasForeign(data, key)
          return (
            <label key={key} className={classNames('option', !isRestorable && 'is-empty')}>
              <input
                className="check"
                type="checkbox"
                checked={chosen.includes(key)}
                disabled={!isRestorable || isRestoring || isDone}
                onChange={(event) =>
                  setTicked(event.target.checked ? [...ticked, key] : ticked.filter((cli) => cli !== key))
                }
              />
              <div>
                <span className="line">
                  {label}
                  {isRestorable ? BADGES[data.state[key].status] : null}
                </span>
                <p className="hint">
                  {isRestorable || isForeign ? (
                    <span className="mono">{factsOf(key).providers.configTarget}</span>
                  ) : (
                    '无启用配置'
                  )}
                  {isForeign ? ` · 这套配置不是应用写的，${isRestorable ? '会直接清掉' : '恢复不会改动它'}` : null}
                </p>
              </div>
            </label>
          )
        })}
      </div>
      {isDone ? (
        <p className="restored" role="status">
          {lines.map((line) => (
            <Fragment key={line}>
              {line}
              <br />
            </Fragment>
          ))}
        </p>
      ) : null}
    </Dialog>
  )
}

/** One after another; a failure doesn't keep the others from their turn. */
async function restoreAll(clis: readonly CliKind[]): Promise<{ readonly ok: boolean; readonly text: string }[]> {
  const results: { ok: boolean; text: string }[] = []
  for (const cli of clis) {
    const { answer, failure } = await askBridge('cliProviderActivate', { id: null, cli })
    // somebody else's provider may still stand there
    const isRestored = answer?.ok === true && answer.status !== 'external'
    results.push({ ok: isRestored, text: `${labelOf(cli)}：${answer?.detail ?? bridgeErrorText(failure)}` })
  }
  return results
}
