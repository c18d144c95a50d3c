import { AGENTS, type PresetGroup } from '@kelvaron/shared'
import { type CSSProperties, type FormEvent, useId, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Tabs } from '../widgets/Choice.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { FloatingMenu } from '../widgets/FloatingMenu.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { isEdited, useLeaving } from '../widgets/Leaving.tsx'
import { useOutsidePress } from '../widgets/layers.ts'
import { SelectField, SelectItem } from '../widgets/SelectField.tsx'
import { TextField } from '../widgets/TextField.tsx'
import { showToast } from '../widgets/toasts.ts'
import { isComplete, type PresetForm, withCopiedLogin, withLogin } from './preset-form.ts'
import { OTHER_TAG_COLOR, SESSION_COLOR_TAGS } from './preset-types.ts'

const KINDS = [
  { value: 'cli', label: 'AI CLI' },
  { value: 'ssh', label: '远程 SSH' },
  { value: 'local', label: '本地终端' },
] as const

const PERM_MODES = [
  { value: 'auto', label: '自动确认', note: 'CLI 权限提示自动批准，不再询问' },
  { value: 'confirm', label: '用户确认（默认）', note: '弹出卡片 + 手机推送，由你决定' },
  { value: 'off', label: '不监控', note: '忽略 CLI 权限提示' },
] as const

interface PresetFormDialogProps {
  readonly groups: readonly PresetGroup[]
  readonly initial: PresetForm
  readonly isEditing: boolean
  /** Gets the newly typed password as it may be stored; undefined when there is none. */
  readonly onSave: (form: PresetForm, passwordEnc: string | undefined) => void
  readonly onClose: () => void
}

/** Creates or edits one preset. */
export function PresetFormDialog({ groups, initial, isEditing, onSave, onClose }: PresetFormDialogProps) {
  const formId = useId()
  const [form, setForm] = useState(initial)
  const [isSaving, setIsSaving] = useState(false)
  const change = (fields: Partial<PresetForm>) => setForm({ ...form, ...fields })

  async function save() {
    if (isSaving || !isComplete(form)) return
    const password = form.type === 'ssh' ? form.sshPassword : ''
    if (!password) {
      onSave(form, undefined)
      return
    }
    setIsSaving(true)
    const passwordEnc = (await callBridge('safeEncrypt', password))?.data
    if (!passwordEnc) showToast('本机无法加密密码，密码没有保存；连接时请手动输入', 'warn')
    onSave(form, passwordEnc ?? '')
  }
  const { leave, question } = useLeaving({
    hasUnsavedWork: () => isEdited(form, initial),
    missing: isComplete(form) ? [] : ['带 * 的内容'],
    onSave: () => void save(),
    onLeave: onClose,
  })

  return (
    <Dialog
      title={isEditing ? '编辑会话' : '新建会话'}
      width={560}
      locked={isSaving}
      onClose={leave}
      footer={
        <>
          <Button size="l" disabled={isSaving} onClick={leave}>
            取消
          </Button>
          <Button size="l" look="primary" type="submit" form={formId} busy={isSaving} disabled={!isComplete(form)}>
            保存
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="form"
        onSubmit={(event: FormEvent) => {
          event.preventDefault()
          void save()
        }}
      >
        <div>
          <span className="label">颜色标签</span>
          <div className="swatches">
            {[...SESSION_COLOR_TAGS, ''].map((color) => (
              <button
                key={color}
                type="button"
                aria-label={color || '无颜色'}
                title={color ? undefined : '无颜色'}
                aria-pressed={form.color === color}
                style={{ color: color || undefined }}
                onClick={() => change({ color })}
              >
                {color ? null : <Icon name="close" size={12} />}
              </button>
            ))}
          </div>
        </div>
        <div className="form__pair">
          <TextField
            label="名称 *"
            value={form.name}
            data-first-focus=""
            maxLength={120}
            onText={(name) => change({ name })}
          />
          <SelectField
            label="所属分组"
            value={form.groupId}
            choices={groups.map(({ id, name }) => ({ value: id, label: name }))}
            placeholder="选择分组"
            onChange={(groupId) => change({ groupId })}
          />
        </div>
        <Tabs label="会话类型" value={form.type} choices={KINDS} onChange={(type) => change({ type })} />
        {form.type === 'ssh' ? (
          <SshFields form={form} isEditing={isEditing} onChange={setForm} />
        ) : (
          <FolderField folder={form.cwd} onChange={(cwd) => change({ cwd })} />
        )}
        {form.type === 'local' ? (
          <TextField
            label="初始执行命令"
            mono
            value={form.command}
            placeholder="如 npm run dev，可留空"
            onText={(command) => change({ command })}
          />
        ) : null}
        {form.type === 'cli' ? <AgentFields form={form} onChange={change} /> : null}
      </form>
      {question}
    </Dialog>
  )
}

function FolderField({ folder, onChange }: { readonly folder: string; readonly onChange: (folder: string) => void }) {
  async function browse() {
    const answer = await callBridge('pickDirectory')
    if (answer?.path) onChange(answer.path)
  }
  return (
    <TextField
      label="执行目录"
      mono
      value={folder}
      placeholder="可留空"
      onText={onChange}
      after={
        <Button size="l" icon="folder" title="选择目录" onClick={() => void browse()}>
          浏览
        </Button>
      }
    />
  )
}

interface SshFieldsProps {
  readonly form: PresetForm
  readonly isEditing: boolean
  readonly onChange: (form: PresetForm) => void
}

function SshFields({ form, isEditing, onChange }: SshFieldsProps) {
  return (
    <>
      <div className="form__pair form__pair--port">
        <TextField
          label="主机 *"
          mono
          value={form.sshHost}
          placeholder="如 192.168.1.20 或 dev.example.com"
          onText={(sshHost) => onChange(withLogin(form, { sshHost }))}
          onBlur={() => onChange(withCopiedLogin(form))}
        />
        <TextField
          label="端口"
          mono
          inputMode="numeric"
          value={form.sshPort}
          placeholder="22"
          onText={(text) => onChange({ ...form, sshPort: text.replace(/\D/g, '') })}
        />
      </div>
      <div className="form__pair">
        <TextField
          label="用户名"
          mono
          value={form.sshUser}
          placeholder="如 root，可留空"
          onText={(sshUser) => onChange(withLogin(form, { sshUser }))}
        />
        <TextField
          label="密码"
          type="password"
          autoComplete="new-password"
          value={form.sshPassword}
          placeholder={isEditing ? '留空则保留已存密码' : '可留空'}
          onText={(sshPassword) => onChange({ ...form, sshPassword })}
        />
      </div>
    </>
  )
}

interface AgentFieldsProps {
  readonly form: PresetForm
  readonly onChange: (fields: Partial<PresetForm>) => void
}

function AgentFields({ form, onChange }: AgentFieldsProps) {
  const [listOpen, setListOpen] = useState(false)
  const field = useRef<HTMLDivElement>(null)
  const closeList = () => setListOpen(false)
  useOutsidePress(listOpen, [field], closeList)
  const commands = AGENTS.find(({ key }) => key === form.cliCmd)?.commands

  return (
    <>
      <div>
        <span className="label">选择 CLI</span>
        <div className="agenttags">
          {AGENTS.map(({ key, label, color, commands: [first] }) => (
            <button
              key={key}
              type="button"
              className="chip"
              style={{ '--tag': color } as CSSProperties}
              aria-pressed={form.cliCmd === key}
              onClick={() => onChange({ cliCmd: key, cliCmdText: first.cmd })}
            >
              {label}
            </button>
          ))}
          <button
            type="button"
            className="chip"
            style={{ '--tag': OTHER_TAG_COLOR } as CSSProperties}
            aria-pressed={form.cliCmd === 'custom'}
            onClick={() => onChange({ cliCmd: 'custom' })}
          >
            其它
          </button>
        </div>
      </div>
      <div ref={field}>
        <TextField
          label="初始执行命令 *"
          mono
          value={form.cliCmdText}
          placeholder="启动 CLI 的命令"
          onText={(cliCmdText) => onChange({ cliCmdText })}
          after={
            commands ? (
              <IconButton
                size="l"
                icon="chevron-down"
                label="常用命令"
                aria-expanded={listOpen}
                onClick={() => setListOpen(!listOpen)}
              />
            ) : undefined
          }
        />
      </div>
      <FloatingMenu anchorRef={field} open={listOpen && commands !== undefined} onRequestClose={closeList}>
        {commands?.map(({ cmd, desc }) => (
          <SelectItem
            key={cmd}
            chosen={form.cliCmdText === cmd}
            note={desc}
            onChoose={() => {
              closeList()
              onChange({ cliCmdText: cmd })
              field.current?.querySelector('input')?.focus()
            }}
          >
            <span className="mono">{cmd}</span>
          </SelectItem>
        ))}
      </FloatingMenu>
      <SelectField
        label="权限确认"
        value={form.permMode}
        choices={PERM_MODES}
        onChange={(permMode) => onChange({ permMode })}
      />
    </>
  )
}
