import {
  type CliKind,
  copiedAddress,
  copiedKey,
  factsOf,
  isUsableAddress,
  keyFits,
  modelNameFor,
  type ProviderInput,
  type ProviderPublicView,
  type ProviderTemplate,
  splitModelDecl,
} from '@kelvaron/shared'
import { sameEndpoint } from './provider-rules.ts'

/** The four models among which Claude Code lets its user choose. */
export const CLAUDE_TIERS = [
  { key: 'SONNET', label: 'Sonnet' },
  { key: 'OPUS', label: 'Opus' },
  { key: 'HAIKU', label: 'Haiku' },
  { key: 'FABLE', label: 'Fable' },
] as const

export type ClaudeTier = (typeof CLAUDE_TIERS)[number]['key']

export interface Tier {
  readonly model: string
  /** What Claude Code's own menu calls it. */
  readonly name: string
}

const DEFAULT_KIMI_TYPE = 'openai'
const DEFAULT_KIMI_CONTEXT = 131_072

export interface EditorForm {
  readonly name: string
  readonly baseUrl: string
  /** Undefined: nothing was typed over the stored one. */
  readonly apiKey: string | undefined
  readonly model: string
  readonly kimiType: string
  readonly kimiMaxContext: string
  readonly tiers: Readonly<Record<ClaudeTier, Tier>>
  /** The chosen vendor; empty: none of those we know. */
  readonly templateKey: string
  /** What the last choice has filled in, and the next one may replace. */
  readonly filled: Pick<ProviderTemplate, 'label' | 'baseUrl' | 'model'> | undefined
}

const modelKey = (tier: ClaudeTier) => `ANTHROPIC_DEFAULT_${tier}_MODEL`
const nameKey = (tier: ClaudeTier) => `ANTHROPIC_DEFAULT_${tier}_MODEL_NAME`

export function formOf(entry: ProviderPublicView | undefined, templates: readonly ProviderTemplate[]): EditorForm {
  const aliases = entry?.aliasModels ?? {}
  const { model = '' } = entry ?? {}
  // what follows the default model stays empty, so that it also follows the next one
  const tierOf = (tier: ClaudeTier) => {
    const { [modelKey(tier)]: own = '', [nameKey(tier)]: name = '' } = aliases
    return { model: own === model ? '' : own, name: name === splitModelDecl(own).base ? '' : name }
  }
  return {
    name: entry?.name ?? '',
    baseUrl: entry?.baseUrl ?? '',
    apiKey: undefined,
    model,
    kimiType: entry?.kimiType ?? DEFAULT_KIMI_TYPE,
    kimiMaxContext: String(entry?.kimiMaxContext ?? DEFAULT_KIMI_CONTEXT),
    tiers: { SONNET: tierOf('SONNET'), OPUS: tierOf('OPUS'), HAIKU: tierOf('HAIKU'), FABLE: tierOf('FABLE') },
    templateKey: templates.find(({ baseUrl }) => sameEndpoint(baseUrl, entry?.baseUrl))?.key ?? '',
    filled: undefined,
  }
}

/** Fills in what the vendor needs, and leaves alone what the user has written, but for a key typed for another host. */
export function withTemplate(form: EditorForm, template: ProviderTemplate | undefined): EditorForm {
  if (!template) return { ...form, templateKey: '', filled: undefined }
  const { key, label, baseUrl, model, kimiType } = template
  const isFree = (value: string, filled: string | undefined) => value.trim() === '' || value === filled
  const address = baseUrl || (isFree(form.baseUrl, form.filled?.baseUrl) ? '' : form.baseUrl)
  return {
    ...form,
    apiKey: form.baseUrl.trim() === '' || keyFits(form.baseUrl, address) ? form.apiKey : undefined,
    name: isFree(form.name, form.filled?.label) ? label : form.name,
    baseUrl: address,
    model: isFree(form.model, form.filled?.model) ? model : form.model,
    kimiType: kimiType ?? form.kimiType,
    templateKey: key,
    filled: { label, baseUrl, model },
  }
}

/**
 * A blank behind the name begins the remark: `DeepSeek` becomes `DeepSeek · `. Undefined where it is only a blank.
 */
export function beginRemark(
  name: string,
  caret: number,
): { readonly name: string; readonly caret: number } | undefined {
  if (name.trim() === '' || /[·・]/.test(name)) return undefined
  const before = name.slice(0, caret).trimEnd()
  return { name: `${before} · ${name.slice(caret).trimStart()}`, caret: before.length + 3 }
}

export function withContextWindow(model: string, isLarge: boolean): string {
  return `${splitModelDecl(model).base}${isLarge ? '[1M]' : ''}`
}

/** What is missing before the entry can be saved; empty when nothing is. */
export function formFault(form: EditorForm, canKeepKeys: boolean): string {
  if (form.name.trim() === '') return '名称必填'
  if (!isUsableAddress(copiedAddress(form.baseUrl))) return 'Base URL 必须以 http(s):// 开头'
  if (form.model.trim() === '') return '默认模型必填'
  if (form.apiKey?.trim() && !canKeepKeys) return '系统安全存储不可用，无法保存 API Key'
  return ''
}

/** A tier that was left empty follows the default model, and says so. */
function aliasModelsOf({ tiers, model }: EditorForm): Record<string, string> {
  return Object.fromEntries(
    CLAUDE_TIERS.flatMap(({ key }) => {
      const { base, decl } = splitModelDecl(tiers[key].model.trim() || model)
      return [
        [modelKey(key), base + decl],
        [nameKey(key), tiers[key].name.trim() || base],
      ]
    }),
  )
}

/** The endpoint as the form has it now, for tests and model lists. Without a typed key the stored one serves. */
export function endpointOf(form: EditorForm, cli: CliKind, id: string | undefined) {
  return {
    cli,
    id,
    baseUrl: copiedAddress(form.baseUrl),
    kimiType: factsOf(cli).providers.protocols ? form.kimiType : undefined,
    apiKeyPlain: copiedKey(form.apiKey ?? '') || undefined,
  }
}

export function inputOf(form: EditorForm, cli: CliKind, id: string | undefined): ProviderInput {
  const context = Number(form.kimiMaxContext)
  return {
    ...endpointOf(form, cli, id),
    name: form.name.trim(),
    model: modelNameFor(cli, form.model),
    aliasModels: factsOf(cli).providers.tiers ? aliasModelsOf(form) : undefined,
    kimiMaxContext: factsOf(cli).providers.protocols ? (context > 0 ? context : DEFAULT_KIMI_CONTEXT) : undefined,
  }
}

/** Whether the saved entry means something else to the agent than before. A new name alone doesn't. */
export function isConfigChanged(input: ProviderInput, entry: ProviderPublicView | undefined): boolean {
  if (!entry || input.apiKeyPlain) return true
  const withoutSlashes = (url = '') => url.replace(/\/+$/, '')
  return (
    withoutSlashes(input.baseUrl) !== entry.baseUrl ||
    input.model !== entry.model ||
    pairsOf(input.aliasModels) !== pairsOf(entry.aliasModels) ||
    (input.kimiType !== undefined &&
      (input.kimiType !== (entry.kimiType ?? DEFAULT_KIMI_TYPE) ||
        input.kimiMaxContext !== (entry.kimiMaxContext ?? DEFAULT_KIMI_CONTEXT)))
  )
}

function pairsOf(table: Readonly<Record<string, string>> | undefined): string | undefined {
  return table && JSON.stringify(Object.entries(table).sort(([a], [b]) => (a < b ? -1 : 1)))
}
