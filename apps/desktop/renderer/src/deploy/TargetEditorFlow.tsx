import type { DeployServer, DeployTarget } from '@kelvaron/shared'
import { Button } from '../widgets/Button.tsx'

export interface TargetEditorFlowProps {
  /** Missing for a new configuration. */
  readonly target: DeployTarget | undefined
  /** It was just read from a file. */
  readonly seeded: boolean
  readonly servers: readonly DeployServer[]
  readonly groupOptions: readonly string[]
  readonly serverId: string
  readonly onServerIdChange: (serverId: string) => void
  readonly onManageServers: () => void
  readonly onServerUpdate: (server: DeployServer) => void
  readonly onSave: (target: DeployTarget) => void
  readonly onCancel: () => void
}

/** Builds one deployment configuration. */
export function TargetEditorFlow({ target, seeded, onManageServers, onCancel }: TargetEditorFlowProps) {
  return (
    <div className="sheet editor editor--wide">
      <header className="editor__head">
        <Button look="quiet" icon="chevron-left" title="返回列表（未保存的修改不保留）" onClick={onCancel}>
          返回
        </Button>
        <h2 className="cut">{seeded ? '导入发布配置' : target ? '编辑发布配置' : '新建发布配置'}</h2>
        <span className="grow" />
        <Button title="管理服务器登录清单（新建/密钥/连通测试）" onClick={onManageServers}>
          管理
        </Button>
      </header>
    </div>
  )
}
