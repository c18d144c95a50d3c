import { type DeployServer, type ServerTestResult, SSH_PORT } from '@kelvaron/shared'
import { useId, useState } from 'react'
import { Button } from '../widgets/Button.tsx'
import { EditorHead } from '../widgets/EditorHead.tsx'
import { isEdited, useLeaving } from '../widgets/Leaving.tsx'
import { TextField } from '../widgets/TextField.tsx'
import {
  formOfServer,
  missingLogin,
  type ServerForm,
  serverOfForm,
  testServerConnection,
  withCopiedLogin,
} from './server-logins.ts'
import { TestOutcome } from './TestOutcome.tsx'

interface ServerEditorProps {
  /** Without an id it is a new one, already filled in. */
  readonly server: DeployServer | undefined
  readonly onSave: (server: DeployServer) => void
  readonly onBack: () => void
}

const KINDS = [
  { value: 'password', label: '密码', note: '账号 + 密码登录' },
  { value: 'key', label: '密钥', note: '私钥文件（可选口令）' },
] as const

export function ServerEditor({ server, onSave, onBack }: ServerEditorProps) {
  const formId = useId()
  const [opened] = useState(() => formOfServer(server))
  const [form, setForm] = useState(opened)
  const [isTesting, setIsTesting] = useState(false)
  const [isSaving, setIsSaving] = useState(false)
  const [tested, setTested] = useState<{ readonly form: ServerForm; readonly result: ServerTestResult }>()
  // with another password it says nothing any more
  const result = tested?.form === form ? tested.result : undefined
  const change = (fields: Partial<ServerForm>) => setForm((now) => ({ ...now, ...fields }))
  const missingToTest = missingLogin(form)
  const missing = [...(form.name.trim() ? [] : ['服务器名称']), ...missingToTest]

  async function test() {
    setIsTesting(true)
    setTested(undefined)
    setTested({ form, result: await testServerConnection(await serverOfForm(form, server)) })
    setIsTesting(false)
  }

  async function save() {
    if (missing.length > 0 || isSaving) return
    setIsSaving(true)
    const isSameLogin = !isEdited({ ...form, name: opened.name }, opened)
    const lastTest = result ?? (isSameLogin ? server?.lastTest : undefined)
    onSave({ ...(await serverOfForm(form, server)), ...(lastTest && { lastTest }) })
  }

  const { leave, question } = useLeaving({
    hasUnsavedWork: () => isEdited(form, opened),
    missing,
    onSave: () => void save(),
    onLeave: onBack,
  })

  return (
    <div className="sheet editor">
      <EditorHead
        title={server?.id ? '编辑服务器' : '新建服务器'}
        onBack={leave}
        marks={server?.from === 'ssh-preset' ? <span className="badge badge--line">终端导入</span> : null}
      >
        <span title={askFor(missing)}>
          <Button look="primary" type="submit" form={formId} busy={isSaving} disabled={missing.length > 0}>
            保存
          </Button>
        </span>
      </EditorHead>
      <form
        id={formId}
        className="editor__body scroll"
        onSubmit={(event) => {
          event.preventDefault()
          void save()
        }}
      >
        <section>
          <header className="group__head">
            <h2>基础信息</h2>
          </header>
          <div className="form__pair">
            <TextField
              label="服务器名称"
              autoFocus
              value={form.name}
              placeholder="如：vondrix 生产服"
              onText={(name) => change({ name })}
            />
            <TextField
              label="主机 / IP"
              mono
              value={form.host}
              placeholder="如 203.0.113.10"
              onText={(host) => change({ host })}
              onBlur={() => setForm(withCopiedLogin)}
            />
            <TextField label="账号" mono value={form.user} placeholder="root" onText={(user) => change({ user })} />
            <TextField
              label="SSH 端口"
              mono
              type="number"
              min={1}
              max={65535}
              value={form.port}
              onText={(port) => change({ port: Number(port) || SSH_PORT })}
            />
          </div>
        </section>
        <section className="group">
          <header className="group__head">
            <h2>认证方式</h2>
            <span>密码与口令加密存储，不落明文</span>
          </header>
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as a grid of buttons */}
          <div className="tiles" role="group" aria-label="认证方式">
            {KINDS.map(({ value, label, note }) => (
              <button
                key={value}
                type="button"
                className="tile tile--text"
                aria-pressed={form.authType === value}
                onClick={() => change({ authType: value })}
              >
                {label}
                <small>{note}</small>
              </button>
            ))}
          </div>
          {form.authType === 'password' ? (
            <div className="group--near">
              <TextField
                label="密码"
                note={server?.passwordSet && !form.password ? '已设置（留空保持不变）' : undefined}
                mono
                type="password"
                autoComplete="new-password"
                value={form.password}
                placeholder="••••••••"
                onText={(password) => change({ password })}
              />
            </div>
          ) : (
            <div className="form__pair group--near">
              <TextField
                label="私钥路径"
                mono
                value={form.keyPath}
                placeholder="~/.ssh/id_ed25519"
                onText={(keyPath) => change({ keyPath })}
              />
              <TextField
                label="私钥口令"
                note={server?.passphraseEnc && !form.passphrase ? '已设置（留空保持不变）' : '可选'}
                mono
                type="password"
                autoComplete="new-password"
                value={form.passphrase}
                placeholder="无口令可留空"
                onText={(passphrase) => change({ passphrase })}
              />
            </div>
          )}
        </section>
        <div className="line group--near">
          <span title={askFor(missingToTest)}>
            <Button
              size="l"
              icon="pulse"
              busy={isTesting}
              disabled={missingToTest.length > 0}
              onClick={() => void test()}
            >
              {isTesting ? '测试中…' : '测试连接'}
            </Button>
          </span>
          {result ? <TestOutcome result={result} advice="检查账号/密码/端口/防火墙" /> : null}
          {result || isTesting ? null : (
            <span className="hint">保存前建议先测一下（测试会用上面输入的密码，不必先保存）</span>
          )}
        </div>
      </form>
      {question}
    </div>
  )
}

/** Why a button takes no press. */
function askFor(missing: readonly string[]): string | undefined {
  return missing.length > 0 ? `请先补全：${missing.join('、')}` : undefined
}
