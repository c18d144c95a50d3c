import {
  type CliKind,
  factsOf,
  keyFits,
  type ProviderListAnswer,
  type ProviderPublicView,
  type ProviderTestResult,
  splitModelDecl,
} from '@kelvaron/shared'
import { type KeyboardEvent, type ReactNode, useId, useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { isEdited, useLeaving } from '../widgets/Leaving.tsx'
import { SelectField } from '../widgets/SelectField.tsx'
import { TextField } from '../widgets/TextField.tsx'
import { ContextWindowToggle } from './ContextWindowToggle.tsx'
import {
  beginRemark,
  type EditorForm,
  endpointOf,
  formFault,
  formOf,
  inputOf,
  isConfigChanged,
  withTemplate,
} from './editor-form.ts'
import { KeyField } from './KeyField.tsx'
import { ModelChoice } from './ModelChoice.tsx'
import { bridgeErrorText, isLive, labelOf, sameEndpoint } from './provider-rules.ts'
import { TierFields } from './TierFields.tsx'
import { useEndpointCheck } from './use-endpoint-check.ts'

const OTHER_VENDOR = 'other'

interface ProviderEditorDialogProps {
  readonly cli: CliKind
  /** Missing for a new one. */
  readonly entry: ProviderPublicView | undefined
  readonly data: ProviderListAnswer
  readonly onClose: () => void
  readonly onSaved: (id: string, isConfigChanged: boolean) => void
}

/** Adds a provider to an agent, or changes one. */
export function ProviderEditorDialog({ cli, entry, data, onClose, onSaved }: ProviderEditorDialogProps) {
  const templates = data.templates[cli]
  const { tiers, protocols } = factsOf(cli).providers
  const canKeepKeys = data.safeStorageAvailable
  const [initial] = useState(() => formOf(entry, templates))
  const [form, setForm] = useState(initial)
  const [storedKey, setStoredKey] = useState('')
  const [isModelTyped, setIsModelTyped] = useState(false)
  const [isSaving, setIsSaving] = useState(false)
  const [error, setError] = useState('')
  const { test, models, runTest, fetchModels, forgetTest, forgetModels } = useEndpointCheck()
  const modelId = useId()

  const change = (fields: Partial<EditorForm>) => setForm((current) => ({ ...current, ...fields }))
  const changeEndpoint = (fields: Partial<EditorForm>) => {
    change(fields)
    forgetTest()
    forgetModels()
  }
  const changeModel = (model: string) => {
    change({ model })
    forgetTest()
  }

  const template = templates.find(({ key }) => key === form.templateKey)
  const endpoint = endpointOf(form, cli, entry?.id)
  const isOwnKey = keyFits(entry?.baseUrl, form.baseUrl)
  const names = models !== 'running' && models?.ok ? models.models : []
  const { decl } = splitModelDecl(form.model)

  function chooseTemplate(key: string) {
    const chosen = templates.find((row) => row.key === key)
    setForm((current) => withTemplate(current, chosen))
    if (!chosen) return
    forgetTest()
    forgetModels()
  }

  function onNameKey(event: KeyboardEvent<HTMLInputElement>) {
    const field = event.currentTarget
    const caret = field.selectionStart ?? 0
    if (event.key !== ' ' || event.nativeEvent.isComposing || caret !== field.selectionEnd) return
    const remark = beginRemark(form.name, caret)
    if (!remark) return
    event.preventDefault()
    change({ name: remark.name })
    requestAnimationFrame(() => field.setSelectionRange(remark.caret, remark.caret))
  }

  async function listModels() {
    const list = await fetchModels(endpoint)
    if (!list) return
    setIsModelTyped(false)
    const [first] = list.ok ? list.models : []
    if (first) setForm((current) => (current.model.trim() ? current : { ...current, model: first }))
  }

  async function save() {
    if (isSaving) return
    const fault = formFault(form, canKeepKeys)
    setError(fault)
    if (fault) return
    setIsSaving(true)
    const input = inputOf(form, cli, entry?.id)
    const { answer, failure } = await askBridge('cliProviderSave', input)
    setIsSaving(false)
    if (answer?.ok) onSaved(answer.id ?? entry?.id ?? '', isConfigChanged(input, entry))
    else setError(answer ? answer.error || '保存失败' : `保存失败：${bridgeErrorText(failure)}`)
  }

  const { leave, question } = useLeaving({
    hasUnsavedWork: () => isEdited(form, initial),
    onSave: () => void save(),
    onLeave: onClose,
  })

  const isUsed = entry !== undefined && isLive(data, entry) && sameEndpoint(entry.baseUrl, form.baseUrl)
  const isFirst = data.providers.every((known) => known.cli !== cli)

  return (
    <Dialog
      className="dialog--form"
      width={760}
      title={entry ? `编辑供应商 · ${entry.name}` : `添加 ${labelOf(cli)} 供应商`}
      locked={isSaving}
      onClose={leave}
      footer={
        <>
          {test && test !== 'running' ? (
            <TestResult result={test} use={isUsed ? '' : isFirst && form.apiKey ? WITH_SAVING : BY_HAND} />
          ) : null}
          {error ? <Notice tone="fail">{error}</Notice> : null}
          <Button
            size="l"
            busy={test === 'running'}
            disabled={endpoint.baseUrl === ''}
            title="发一个最小真实请求，验证端点/密钥/模型是否可用，并列出该端点支持的模型数"
            onClick={() => {
              setError('')
              void runTest(endpoint, form.model.trim())
            }}
          >
            {test === 'running' ? '测试中…' : '测试连接'}
          </Button>
          <span className="grow" />
          <Button size="l" disabled={isSaving} onClick={leave}>
            取消
          </Button>
          <Button size="l" look="primary" busy={isSaving} onClick={() => void save()}>
            保存
          </Button>
        </>
      }
    >
      <div className="form">
        <div className="form__pair form__pair--fold">
          <TextField
            label={<Required>名称</Required>}
            value={form.name}
            placeholder="如 DeepSeek · 主力号"
            title="输完名称按空格 → 自动补「 · 」，后面直接写备注"
            onKeyDown={onNameKey}
            onText={(name) => change({ name })}
          />
          {templates.length > 0 ? (
            <SelectField
              label={
                <>
                  常用模型 <small>（选一个自动填 Base URL，可改）</small>
                </>
              }
              value={form.templateKey || OTHER_VENDOR}
              choices={[
                { value: OTHER_VENDOR, label: '其它 / 自定义…' },
                ...templates.map(({ key, label }) => ({ value: key, label })),
              ]}
              onChange={chooseTemplate}
            />
          ) : null}
          <TextField
            label={<Required>Base URL</Required>}
            mono
            value={form.baseUrl}
            placeholder="https://…"
            spellCheck={false}
            onText={(baseUrl) => changeEndpoint({ baseUrl })}
            onBlur={() => {
              if (endpoint.baseUrl !== form.baseUrl) changeEndpoint({ baseUrl: endpoint.baseUrl })
            }}
          />
          <KeyField
            entry={isOwnKey ? entry : undefined}
            template={template}
            value={form.apiKey ?? (isOwnKey ? storedKey : '')}
            canKeepKeys={canKeepKeys}
            onText={(apiKey) => changeEndpoint({ apiKey })}
            onReveal={(apiKey) => {
              setStoredKey(apiKey)
              setForm((current) => (current.apiKey ? current : { ...current, apiKey: undefined }))
            }}
            onEnter={() => void save()}
          />
        </div>
        <div>
          <label className="label" htmlFor={modelId}>
            <Required>默认模型</Required>
          </label>
          <div className="line">
            <ModelChoice
              id={modelId}
              names={names.map((name) => name + decl)}
              value={form.model}
              unlisted={
                form.model.trim() ? `当前：${form.model}（不在列表里）` : `选一个模型（共 ${names.length} 个）…`
              }
              placeholder={protocols ? '如 deepseek-chat' : '请输入模型名'}
              isTyped={isModelTyped}
              onTyped={() => {
                setIsModelTyped(true)
                forgetTest()
              }}
              onChoose={changeModel}
              onText={changeModel}
            />
            <Button
              size="l"
              busy={models === 'running'}
              disabled={endpoint.baseUrl === ''}
              title="从该端点拉取模型列表，在上面的下拉里选一个（比手写可靠）"
              onClick={() => void listModels()}
            >
              {models === 'running' ? '获取中…' : '获取模型'}
            </Button>
            {tiers ? <ContextWindowToggle value={form.model} onChange={changeModel} /> : null}
          </div>
          {models && models !== 'running' ? (
            models.ok ? (
              <p className="hint">
                列表能拉到 ≠ 每个模型都能调用（有的网关按模型单独授权，调用时才回
                403）。点下方「测试连接」会用当前填的模型发一次真实请求，才算验证通过。
              </p>
            ) : (
              <p className="hint hint--bad" role="alert">
                {models.error}
              </p>
            )
          ) : null}
        </div>
        {tiers ? (
          <TierFields
            tiers={form.tiers}
            defaultModel={form.model}
            names={names}
            startsOpen={Object.values(initial.tiers).some(({ model, name }) => model !== '' || name !== '')}
            onChange={(tier, fields) =>
              setForm((current) => ({
                ...current,
                tiers: { ...current.tiers, [tier]: { ...current.tiers[tier], ...fields } },
              }))
            }
          />
        ) : null}
        {protocols ? (
          <div className="form__pair">
            <SelectField
              label="协议类型"
              value={form.kimiType}
              choices={protocols}
              onChange={(kimiType) => changeEndpoint({ kimiType })}
            />
            <TextField
              label="上下文长度"
              type="number"
              min={1}
              value={form.kimiMaxContext}
              onText={(kimiMaxContext) => change({ kimiMaxContext })}
            />
          </div>
        ) : null}
      </div>
      {question}
    </Dialog>
  )
}

function Required({ children }: { readonly children: ReactNode }) {
  return (
    <>
      {children} <em>*</em>
    </>
  )
}

/** When an entry that works gets used: an agent's first one at once. */
const WITH_SAVING = '保存后就启用，新打开的终端会用它'
const BY_HAND = '还没启用（卡片上点「启用」后，新打开的终端才用它）'

function TestResult({ result, use }: { readonly result: ProviderTestResult; readonly use: string }) {
  const { ok, detail, models, attempts } = result
  const sample = models?.sample.slice(0, 3) ?? []
  return (
    <Notice tone={ok ? 'idle' : 'fail'} icon={ok ? 'check-circle' : 'x-circle'}>
      <span className="sr">{ok ? '✓ ' : '✗ '}</span>
      {detail}
      {ok && use ? <span className="dim"> · {use}</span> : null}
      {models ? (
        <small>
          该端点列出了 {models.count} 个模型{sample.length > 0 ? `（如 ${sample.join('、')}…）` : null}
        </small>
      ) : null}
      {ok || attempts.length === 0 ? null : (
        <small>
          {attempts.map(({ method, url, status, error }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same request may stand here twice
            <span key={at}>
              {at > 0 ? '；' : null}
              <span className="mono">{`${method} ${url} → ${status ?? error ?? '失败'}`}</span>
            </span>
          ))}
        </small>
      )}
    </Notice>
  )
}
