import './servers.css'
import type { DeployServer } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { ConfirmDialog } from '../widgets/Dialog.tsx'
import { EditorHead } from '../widgets/EditorHead.tsx'
import { Empty, Spinner } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { ServerEditor } from './ServerEditor.tsx'
import { listSshPresetServers, type SshPresetCandidate } from './server-logins.ts'
import { TestOutcome } from './TestOutcome.tsx'

interface ServerManagerProps {
  readonly servers: readonly DeployServer[]
  /** The one in use, which can't be deleted. */
  readonly activeId: string
  /** Begins with the form for a new one. */
  readonly isNew: boolean
  /** Takes a server for the configuration that is being edited. */
  readonly onSelect: (server: DeployServer) => void
  readonly onSave: (server: DeployServer) => void
  readonly onDelete: (server: DeployServer) => void
  readonly onTest: (server: DeployServer) => Promise<void>
  readonly onBack: () => void
}

type Shown = { readonly page: 'list' | 'presets' } | { readonly page: 'form'; readonly server?: DeployServer }

/** The logins of the servers to which projects are published. */
export function ServerManager(props: ServerManagerProps) {
  const { servers, activeId, isNew, onSelect, onSave, onDelete, onTest, onBack } = props
  const [shown, setShown] = useState<Shown>({ page: isNew ? 'form' : 'list' })
  const [deleted, setDeleted] = useState<DeployServer>()
  const showList = () => setShown({ page: 'list' })

  if (shown.page === 'form') {
    return (
      <ServerEditor
        server={shown.server}
        onBack={isNew ? onBack : showList}
        onSave={(server) => {
          onSave(server)
          showList()
        }}
      />
    )
  }
  if (shown.page === 'presets') {
    return <PresetPicker onBack={showList} onPick={(server) => setShown({ page: 'form', server })} />
  }
  return (
    <div className="sheet editor editor--wide">
      <EditorHead
        title="服务器管理"
        backTitle="返回发布中心"
        onBack={onBack}
        marks={<span className="count">{servers.length}</span>}
      >
        <Button look="quiet" icon="download" fold title="从 SSH 会话导入" onClick={() => setShown({ page: 'presets' })}>
          从 SSH 会话导入
        </Button>
        <Button look="primary" icon="plus" onClick={() => setShown({ page: 'form' })}>
          新建服务器
        </Button>
      </EditorHead>
      <div className="editor__body scroll">
        {servers.length === 0 ? (
          <Empty icon="server" title="还没有服务器">
            从「编程 › 会话」里已有的 SSH 会话导入，或手动新建
          </Empty>
        ) : null}
        <ul>
          {servers.map((server) => (
            <ServerRow
              key={server.id}
              server={server}
              isActive={server.id === activeId}
              onSelect={onSelect}
              onTest={onTest}
              onEdit={() => setShown({ page: 'form', server })}
              onDelete={() => setDeleted(server)}
            />
          ))}
        </ul>
      </div>
      {deleted ? (
        <ConfirmDialog
          title={`删除服务器「${deleted.name}」？`}
          confirm="删除"
          danger
          onClose={() => setDeleted(undefined)}
          onConfirm={() => {
            onDelete(deleted)
            setDeleted(undefined)
          }}
        >
          仅删除登录记录；服务器上的数据不受影响。
        </ConfirmDialog>
      ) : null}
    </div>
  )
}

interface ServerRowProps extends Pick<ServerManagerProps, 'onSelect' | 'onTest'> {
  readonly server: DeployServer
  readonly isActive: boolean
  readonly onEdit: () => void
  readonly onDelete: () => void
}

function ServerRow({ server, isActive, onSelect, onTest, onEdit, onDelete }: ServerRowProps) {
  const { name, user, host, port, authType, keyPath, from, lastTest } = server
  const address = `${user}@${host}:${port}${keyPath ? ` · ${keyPath}` : ''}`
  const [isTesting, setIsTesting] = useState(false)
  async function test() {
    setIsTesting(true)
    await onTest(server)
    setIsTesting(false)
  }
  const text = (
    <>
      <span className="line">
        <strong className="cut">{name}</strong>
        {isActive ? <span className="badge badge--accent">使用中</span> : null}
        <span className="badge badge--line">{authType === 'key' ? '密钥' : '密码'}</span>
        {from === 'ssh-preset' ? <span className="badge badge--line">终端导入</span> : null}
      </span>
      <span className="hint mono cut" title={address}>
        {address}
      </span>
      {lastTest ? <TestOutcome result={lastTest} /> : null}
    </>
  )
  return (
    <li className={classNames('row server', isActive && 'is-selected')}>
      <Icon name="server" />
      <button
        type="button"
        className="grow server__text"
        title="点击选用该服务器（回到发布配置）"
        onClick={() => onSelect(server)}
      >
        {text}
      </button>
      <span className={classNames('row__acts', isTesting && 'is-shown')}>
        <Button look="quiet" icon="pulse" busy={isTesting} onClick={() => void test()}>
          {isTesting ? '测试中…' : '测试连接'}
        </Button>
        <Button look="quiet" icon="pencil" fold title="编辑" onClick={onEdit}>
          编辑
        </Button>
        <span title={isActive ? '该服务器正被发布配置使用，不能删除。' : undefined}>
          <IconButton
            className="btn--quiet btn--danger"
            icon="trash"
            label="删除"
            disabled={isActive}
            onClick={onDelete}
          />
        </span>
      </span>
    </li>
  )
}

interface PresetPickerProps {
  readonly onBack: () => void
  /** Nothing: the user fills in a new one by hand. */
  readonly onPick: (server?: DeployServer) => void
}

/** The SSH sessions of the terminals, with the passwords that they have saved. */
function PresetPicker({ onBack, onPick }: PresetPickerProps) {
  const [candidates, setCandidates] = useState<readonly SshPresetCandidate[]>()
  useEffect(() => {
    void listSshPresetServers().then(setCandidates)
  }, [])
  return (
    <div className="sheet editor editor--wide">
      <EditorHead title="选择 SSH 预设会话" onBack={onBack} />
      <div className="editor__body scroll">
        {candidates ? null : (
          <div className="empty">
            <Spinner label="正在读取预设会话…" />
          </div>
        )}
        {candidates?.length === 0 ? (
          <Empty icon="server" title="还没有 SSH 类型的预设会话">
            <span>
              先到「编程 › 会话」里添加 SSH 会话（账号/端口/密码），
              <br />
              再回来导入；或直接在下方手动新建。
            </span>
            <Button icon="plus" onClick={() => onPick()}>
              手动新建服务器
            </Button>
          </Empty>
        ) : null}
        <ul>
          {candidates?.map((candidate, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two sessions may be the same, and the list stands still
            <li key={place} className="server">
              <Icon name="server" />
              <button type="button" className="grow server__text" onClick={() => onPick(serverOfPreset(candidate))}>
                <span className="line">
                  <strong className="cut">{candidate.name}</strong>
                  {candidate.passwordEnc ? <span className="badge badge--line">密码已存</span> : null}
                </span>
                <span className="hint cut">
                  {candidate.group} ·{' '}
                  <span className="mono">
                    {candidate.user}@{candidate.host}:{candidate.port}
                  </span>
                </span>
              </button>
              <span className="row__acts is-shown">
                <Button onClick={() => onPick(serverOfPreset(candidate))}>导入</Button>
              </span>
            </li>
          ))}
        </ul>
      </div>
    </div>
  )
}

function serverOfPreset({ name, host, port, user, passwordEnc }: SshPresetCandidate): DeployServer {
  return {
    id: '',
    name,
    host,
    port,
    user,
    authType: 'password',
    passwordSet: passwordEnc !== undefined,
    ...(passwordEnc && { sshPasswordEnc: passwordEnc }),
    from: 'ssh-preset',
    updatedAt: 0,
  }
}
