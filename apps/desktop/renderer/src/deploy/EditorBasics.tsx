import type { DeployServer } from '@kelvaron/shared'
import { Button } from '../widgets/Button.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { Select } from '../widgets/SelectField.tsx'
import { TextField } from '../widgets/TextField.tsx'
import { CommandCombo, FormField } from './EditorBlocks.tsx'
import type { EditorForm } from './target-editor-state.ts'

interface EditorBasicsProps {
  readonly form: EditorForm
  /** It was just read from a file. */
  readonly seeded: boolean
  readonly isNew: boolean
  readonly servers: readonly DeployServer[]
  readonly serverId: string
  readonly groupOptions: readonly string[]
  readonly onChange: (fields: Partial<EditorForm>) => void
  readonly onServerIdChange: (serverId: string) => void
  readonly onManageServers: () => void
}

/** What the configuration is called and which server it is for. */
export function EditorBasics(props: EditorBasicsProps) {
  const { form, seeded, isNew, servers, serverId, groupOptions, onChange } = props
  const server = servers.find(({ id }) => id === serverId)
  return (
    <>
      {seeded ? <ImportHint needsPassword={server?.authType === 'password' && !server.sshPasswordEnc} /> : null}
      <section className="form__pair form__pair--3" aria-label="基础信息">
        <FormField label="分组">
          {(id) => (
            <CommandCombo
              id={id}
              isPlain
              value={form.group}
              options={groupOptions.map((cmd) => ({ cmd }))}
              placeholder="如：vondrix"
              chevronTitle={
                groupOptions.length > 0
                  ? `从已有分组里选（共 ${groupOptions.length} 个，也可以直接输入新分组）`
                  : '还没有其它分组：直接输入新分组名称即可'
              }
              onText={(group) => onChange({ group })}
            />
          )}
        </FormField>
        <TextField
          label="名称"
          name="name"
          autoFocus={isNew}
          value={form.name}
          placeholder="如：vondrix · cloud-api"
          onText={(name) => onChange({ name })}
        />
        <FormField label="服务器">
          {(id) => (
            <div className="line">
              <Select
                id={id}
                value={server ? serverId : ''}
                placeholder={servers.length > 0 ? '选择服务器' : '（清单为空，点右侧管理新建）'}
                choices={servers.map(({ id: value, name, user, host, port }) => ({
                  value,
                  label: `${name} · ${user}@${host}:${port}`,
                }))}
                onChange={props.onServerIdChange}
              />
              <Button size="l" title="管理服务器登录清单（新建/密钥/测试连接）" onClick={props.onManageServers}>
                管理
              </Button>
            </div>
          )}
        </FormField>
      </section>
    </>
  )
}

function ImportHint({ needsPassword }: { readonly needsPassword: boolean }) {
  return (
    <Notice>
      已导入同事的配置：<b>服务器、步骤卡片、上传/备份目录</b>都已复用。 还差
      {needsPassword ? '两样' : '一样'}按你自己的机器补：<b>本地项目目录</b>
      （「本地编译」卡片里选，选完自动体检并给编译命令候选）
      {needsPassword ? (
        <>
          ；以及<b>服务器密码</b>（点「管理」或首次演练时补一次）
        </>
      ) : null}
      。
    </Notice>
  )
}
