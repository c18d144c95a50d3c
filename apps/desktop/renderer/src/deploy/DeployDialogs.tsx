import type { DeployTarget, DeployVersion } from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { ConfirmDialog, Dialog } from '../widgets/Dialog.tsx'
import { restartCommandCount, retentionOf } from './deploy-words.ts'
import { LogLines } from './StepList.tsx'

export interface ExportResult {
  readonly path?: string
  readonly error?: string
}

/** What the centre asks or tells before it goes on. */
export type DeployPrompt =
  | { readonly kind: 'publish' | 'restart' | 'delete'; readonly target: DeployTarget }
  | {
      readonly kind: 'rollback'
      readonly target: DeployTarget
      readonly version: DeployVersion
      readonly restores: readonly string[]
    }
  | { readonly kind: 'exported'; readonly result: ExportResult }

interface DeployDialogProps {
  readonly prompt: DeployPrompt
  readonly onConfirm: () => void
  readonly onClose: () => void
}

export function DeployDialog({ prompt, onConfirm, onClose }: DeployDialogProps) {
  if (prompt.kind === 'exported') return <ExportedDialog result={prompt.result} onClose={onClose} />
  const { name } = prompt.target
  switch (prompt.kind) {
    case 'publish':
      return (
        <ConfirmDialog title={`发布「${name}」？`} confirm="确认发布" onConfirm={onConfirm} onClose={onClose}>
          <PublishPlan target={prompt.target} />
        </ConfirmDialog>
      )
    case 'restart':
      return (
        <ConfirmDialog title={`重启「${name}」？`} confirm="确认重启" danger onConfirm={onConfirm} onClose={onClose}>
          按「项目重启」页签配置的命令执行：共 <b>{restartCommandCount(prompt.target)}</b> 条命令（含健康检查），
          服务会短暂中断。不会发版、不覆盖文件。
        </ConfirmDialog>
      )
    case 'rollback':
      return (
        <ConfirmDialog
          title={`回滚「${name}」到 ${prompt.version.id}？`}
          confirm="确认回滚"
          danger
          width={600}
          onConfirm={onConfirm}
          onClose={onClose}
        >
          把这一版的备份<b>还原回部署目录</b>，再跑「重启 + 健康检查」（服务会短暂中断）。
          还原命令来自发布时对备份步骤的反向推导，可在下方核对：
          <div className="log log--short">
            <LogLines lines={prompt.restores.map((command) => `$ ${command}`)} />
          </div>
        </ConfirmDialog>
      )
    case 'delete':
      return (
        <ConfirmDialog
          title={`删除发布配置「${name}」？`}
          confirm="删除"
          danger
          onConfirm={onConfirm}
          onClose={onClose}
        >
          仅移除配置与本机记录，服务器上的已发布版本不受影响。
        </ConfirmDialog>
      )
  }
}

function PublishPlan({ target }: { readonly target: DeployTarget }) {
  const { source, uploadPath, remoteDir, backupRoot, steps } = target
  const retention = retentionOf(target)
  return (
    <>
      将{source === 'local' ? '本地编译后上传新版本' : '按流程步骤执行命令'}到{' '}
      <code>{uploadPath || remoteDir || '服务器'}</code>， 按流程步骤（{steps.map(({ name }) => name).join(' → ')}
      ）执行。
      {backupRoot ? (
        <>
          备份存到 <code>{backupRoot}</code>
          {retention ? `（保留最近 ${retention.replace('版', '个')}，可回滚）。` : '（可回滚）。'}
        </>
      ) : (
        <>
          没有配「备份根目录」：不会自动清理旧版本，也<b>无法自动回滚</b>（回滚靠备份还原映射）。
        </>
      )}
    </>
  )
}

function ExportedDialog({ result, onClose }: { readonly result: ExportResult; readonly onClose: () => void }) {
  const { path, error } = result
  return (
    <Dialog
      title={path ? '配置已导出' : '导出失败'}
      icon={path ? 'check-circle' : 'x-circle'}
      onClose={onClose}
      footer={
        <>
          {path ? (
            <Button size="l" onClick={() => void callBridge('openPath', path.replace(/[/\\][^/\\]*$/, ''))}>
              打开所在文件夹
            </Button>
          ) : null}
          <Button size="l" look="primary" data-first-focus="" onClick={onClose}>
            完成
          </Button>
        </>
      }
    >
      {path ? (
        <>
          <p className="mono" title={path}>
            {path}
          </p>
          <p className="hint">发给同事，他们在发布中心点「导入配置」即可复用服务器与步骤。</p>
        </>
      ) : (
        error || '未知错误'
      )}
    </Dialog>
  )
}
