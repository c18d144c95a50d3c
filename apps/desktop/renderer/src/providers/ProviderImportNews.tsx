import type { ProviderListAnswer } from '@kelvaron/shared'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import type { SyncResult } from './models-state.ts'
import { describePending, pendingImports } from './provider-imports.ts'
import type { Providers } from './use-providers.ts'

interface ProviderImportNewsProps {
  readonly providers: Providers
  readonly answer: ProviderListAnswer | undefined
}

/** Offers what was found on this machine and is no entry yet. */
export function ProviderImportNews({ providers, answer }: ProviderImportNewsProps) {
  const { state, imports } = providers
  const { ccSwitch, localConfigs } = state
  const offer = describePending(pendingImports(answer?.providers ?? [], ccSwitch, localConfigs))
  const isUnreadable = ccSwitch && !ccSwitch.available && ccSwitch.code !== 'no-db'
  return (
    <>
      {offer ? (
        <Notice
          action={
            <>
              <Button size="s" disabled={state.busy} onClick={() => void imports.sync()}>
                同步
              </Button>
              <IconButton
                size="s"
                icon="close"
                label="忽略这次变化（不再提示这些条目）"
                onClick={() => imports.dismiss()}
              />
            </>
          }
        >
          {offer}
        </Notice>
      ) : null}
      {isUnreadable && ccSwitch.reason ? (
        <Notice tone="busy" icon="alert">
          {ccSwitch.reason}
        </Notice>
      ) : null}
    </>
  )
}

interface ProviderSyncResultDialogProps {
  readonly result: SyncResult
  readonly onClose: () => void
}

export function ProviderSyncResultDialog({ result, onClose }: ProviderSyncResultDialogProps) {
  const { created, agents, kept, bad } = result
  return (
    <Dialog
      title="已同步到应用"
      onClose={onClose}
      footer={
        <Button size="l" look="primary" onClick={onClose}>
          完成
        </Button>
      }
    >
      <p>
        新增 <strong>{created}</strong> 个供应商{agents.length > 0 ? `（${agents.join('、')}）` : ''}
        {kept > 0 ? `；${kept} 个已存在、未覆盖` : ''}
        。同步只建条目、不会自动启用——要用哪个，在卡片上点「启用」即可（配置文件里正在用的那条显示「启用中」）。
      </p>
      {bad.length > 0 ? (
        <p className="dialog__more">
          没同步 {bad.length} 项：{bad.join('；')}
        </p>
      ) : null}
    </Dialog>
  )
}
