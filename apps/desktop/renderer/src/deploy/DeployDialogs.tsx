import { type DeployServer, type DeployTarget, type DeployVersion, homeOf } from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { ConfirmDialog, Dialog } from '../widgets/Dialog.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { hostLabel, restartCommandCount, retentionOf } from './deploy-words.ts'
import { comparesWithHome, planPublish } from './publish-plan.ts'
import { LogLines } from './StepList.tsx'

interface ExportResult {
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
      readonly lacksFiles: boolean
    }
  | { readonly kind: 'exported'; readonly result: ExportResult }

interface DeployDialogProps {
  readonly prompt: DeployPrompt
  readonly servers: readonly DeployServer[]
  readonly onConfirm: () => void
  readonly onClose: () => void
}

export function DeployDialog({ prompt, servers, onConfirm, onClose }: DeployDialogProps) {
  if (prompt.kind === 'exported') return <ExportedDialog result={prompt.result} onClose={onClose} />
  const { target } = prompt
  const { name } = target
  const restarts = target.steps.some(({ kind, commands }) => kind === 'restart' && commands.length > 0)
  const server = servers.find(({ id }) => id === target.serverId)
  switch (prompt.kind) {
    case 'publish':
      return (
        <ConfirmDialog
          title={`发布「${name}」？`}
          confirm="确认发布"
          width={480}
          onConfirm={onConfirm}
          onClose={onClose}
        >
          <PublishText target={target} server={server} />
        </ConfirmDialog>
      )
    case 'restart':
      return (
        <ConfirmDialog title={`重启「${name}」？`} confirm="确认重启" danger onConfirm={onConfirm} onClose={onClose}>
          在 <ServerName server={server} />
          上按「项目重启」页签配置的命令执行：共 <b>{restartCommandCount(target)}</b>{' '}
          条命令（含健康检查），服务会短暂中断。不会发版、不覆盖文件。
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
          <p>
            在 <ServerName server={server} />
            上把这一版的备份<b>还原回部署目录</b>
            {restarts ? '，再跑「重启 + 健康检查」（服务会短暂中断）。' : '。没有重启卡片：服务不会重启。'}
          </p>
          <p>
            备份里的数据（数据库、上传的图片）<b>也会回到当时的内容</b>
            。会被覆盖的文件先另存一份，之后可以再换回来；新版本多出来的文件会留着。
          </p>
          {prompt.lacksFiles ? (
            <p className="warn">
              <Icon name="alert" size={14} />
              <span>
                <b>不会全部回来</b>：它被替换时，有旧文件没有备份就被覆盖了，那些文件找不回来。
              </span>
            </p>
          ) : null}
          <p>还原命令（执行时一律用复制，备份会留着）：</p>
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

/** On which machine, first of all: a test server and the real one look alike otherwise. */
function ServerName({ server }: { readonly server: DeployServer | undefined }) {
  return (
    <>
      <b>{server?.name || '（未选服务器）'}</b>
      {server ? (
        <>
          （<code>{hostLabel(server)}</code>）
        </>
      ) : null}
    </>
  )
}

const SOURCES = { built: '编译本地项目，再', 'as it is': '取本地项目里现有的产物，' }

function PublishText({ target, server }: { readonly target: DeployTarget; readonly server: DeployServer | undefined }) {
  const { source, steps, uploadsTo, isCopied, isMoved } = planPublish(target, homeOf(server))
  const isHomeAsked = comparesWithHome(target) && !server?.lastTest?.home && server?.lastTest?.ok !== false
  const { backupRoot } = target
  const retention = retentionOf(target)
  const older = isMoved ? '更早的连同其中的数据会删除' : '更早的会删除'
  const kept = retention && `；保留最近 ${retention.replace('版', '个')}，${older}`
  const place = uploadsTo.length > 0 ? <code>{uploadsTo.join('、')}</code> : '上传目标'
  return (
    <>
      <p>
        将{source ? SOURCES[source] : ''}在 <ServerName server={server} />
        上依次执行：{steps.join(' → ') || '（没有步骤）'}。
      </p>
      {source && !isCopied && isHomeAsked ? (
        <p className="hint">正在向服务器确认 ~ 是哪个目录，看这次会不会先备份…</p>
      ) : source && !isCopied ? (
        <p className="warn">
          <Icon name="alert" size={14} />
          <span>
            <b>不会先备份</b>：{place} 里的同名文件会被直接覆盖，发布后无法回滚。
          </span>
        </p>
      ) : backupRoot && source && isMoved ? (
        <p className="warn">
          <Icon name="alert" size={14} />
          <span>
            <b>会先清空</b> {place}：原来的内容连同服务自己写的数据（数据库、上传的图片）移到 <code>{backupRoot}</code>
            （可回滚{kept}）。要让数据留在原处，把「备份说明」里的「移动备份」改成「复制备份」。
          </span>
        </p>
      ) : backupRoot ? (
        <p>
          {source ? <>{place} 里原来的内容先复制到 </> : '备份存到 '}
          <code>{backupRoot}</code>（可回滚{kept}）。
        </p>
      ) : source ? (
        <p>
          {place} 里原来的内容会先按备份卡片里的命令{isMoved ? '移走' : '复制一份'}。
        </p>
      ) : (
        <p>没有设置「备份目录」：不会自动清理旧版本，也无法自动回滚。</p>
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
