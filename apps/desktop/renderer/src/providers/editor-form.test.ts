import type { ProviderPublicView, ProviderTemplate } from '@kelvaron/shared'
import { expect, it } from 'vitest'
import { entryOf } from './answers.test-support.ts'
import {
  beginRemark,
  type EditorForm,
  formFault,
  formOf,
  inputOf,
  isConfigChanged,
  withTemplate,
} from './editor-form.ts'

const filled: EditorForm = {
  ...formOf(undefined, []),
  name: ' 网关 ',
  baseUrl: 'BASE_URL="https://g.example/"',
  model: 'big[1M] ',
}

it('writes all four tiers, and those left empty follow the default model', () => {
  const form = {
    ...filled,
    apiKey: ' Bearer sk-1\n',
    tiers: { ...filled.tiers, HAIKU: { model: 'small', name: '小' } },
  }
  const input = inputOf(form, 'claude', undefined)
  expect(input).toMatchObject({ name: '网关', baseUrl: 'https://g.example/', model: 'big[1M]', apiKeyPlain: 'sk-1' })
  expect(input.aliasModels).toEqual({
    ANTHROPIC_DEFAULT_SONNET_MODEL: 'big[1M]',
    ANTHROPIC_DEFAULT_SONNET_MODEL_NAME: 'big',
    ANTHROPIC_DEFAULT_OPUS_MODEL: 'big[1M]',
    ANTHROPIC_DEFAULT_OPUS_MODEL_NAME: 'big',
    ANTHROPIC_DEFAULT_HAIKU_MODEL: 'small',
    ANTHROPIC_DEFAULT_HAIKU_MODEL_NAME: '小',
    ANTHROPIC_DEFAULT_FABLE_MODEL: 'big[1M]',
    ANTHROPIC_DEFAULT_FABLE_MODEL_NAME: 'big',
  })
  expect(inputOf({ ...form, kimiMaxContext: '0' }, 'kimi', 'x')).toMatchObject({ kimiMaxContext: 131_072, id: 'x' })
})

it('opens tiers that follow the default model empty, so that they follow the next one too', () => {
  const tiers = { ...filled.tiers, HAIKU: { model: 'small', name: '' }, OPUS: { model: '', name: '大' } }
  const { aliasModels } = inputOf({ ...filled, tiers }, 'claude', undefined)
  const form = formOf(entryOf('one', 'claude', { model: 'big[1M]', aliasModels }), [])
  expect(form.tiers).toEqual(tiers)
  expect(inputOf({ ...form, model: 'new' }, 'claude', 'one').aliasModels).toMatchObject({
    ANTHROPIC_DEFAULT_SONNET_MODEL: 'new',
    ANTHROPIC_DEFAULT_HAIKU_MODEL: 'small',
    ANTHROPIC_DEFAULT_OPUS_MODEL: 'new',
    ANTHROPIC_DEFAULT_OPUS_MODEL_NAME: '大',
  })
})

it('declares a context window to Claude Code only', () => {
  expect(inputOf(filled, 'codex', undefined).model).toBe('big')
})

it('tells an edit that reaches the agent from a new name', () => {
  const { aliasModels } = inputOf({ ...filled, baseUrl: 'https://gateway.example', model: 'm' }, 'claude', 'one')
  const stored: ProviderPublicView = entryOf('one', 'claude', { aliasModels })
  const edit = (fields: Partial<EditorForm>, entry = stored) =>
    isConfigChanged(inputOf({ ...formOf(entry, []), ...fields }, entry.cli, entry.id), entry)
  expect(edit({ name: '新名字', baseUrl: 'https://gateway.example//' })).toBe(false)
  expect(edit({ model: 'n' })).toBe(true)
  expect(edit({ apiKey: 'k' })).toBe(true)
  expect(edit({}, entryOf('old'))).toBe(true) // it had no tiers yet
  expect(edit({}, entryOf('k', 'kimi'))).toBe(false)
  expect(edit({ kimiType: 'kimi' }, entryOf('k', 'kimi'))).toBe(true)
})

it('follows a change of vendor only where the user has written nothing', () => {
  const vendor = (key: string, rest: Partial<ProviderTemplate> = {}): ProviderTemplate => ({
    key,
    label: key,
    baseUrl: `https://${key}.example`,
    model: `${key}-1`,
    hint: '',
    ...rest,
  })
  const first = withTemplate(formOf(undefined, []), vendor('a'))
  expect(first).toMatchObject({ name: 'a', baseUrl: 'https://a.example', model: 'a-1' })
  const named = { ...first, name: 'a · 我的' }
  expect(withTemplate(named, vendor('b', { baseUrl: '', kimiType: 'kimi' }))).toMatchObject({
    name: 'a · 我的',
    baseUrl: '',
    model: 'b-1',
    kimiType: 'kimi',
  })
  const typed = { ...named, baseUrl: 'https://own.example', apiKey: 'sk-own' }
  expect(withTemplate(typed, vendor('b', { baseUrl: '' }))).toMatchObject({ baseUrl: typed.baseUrl, apiKey: 'sk-own' })
  expect(withTemplate(typed, vendor('b')).apiKey, 'another vendor gets no key that was typed for this one').toBe(
    undefined,
  )
  expect(withTemplate({ ...typed, baseUrl: '' }, vendor('b')).apiKey, 'the key was typed first').toBe('sk-own')
})

it('begins a remark with a blank', () => {
  expect(beginRemark('DeepSeek主力', 8)).toEqual({ name: 'DeepSeek · 主力', caret: 11 })
  expect(beginRemark('DeepSeek · 主力', 3)).toBeUndefined()
  expect(beginRemark(' ', 1)).toBeUndefined()
})

it.each<[Partial<EditorForm>, string]>([
  [{ name: ' ' }, '名称必填'],
  [{ baseUrl: 'https://' }, 'Base URL 必须以 http(s):// 开头'],
  [{ baseUrl: 'ftp://x' }, 'Base URL 必须以 http(s):// 开头'],
  [{ model: '' }, '默认模型必填'],
  [{ apiKey: 'k' }, '系统安全存储不可用，无法保存 API Key'],
  [{}, ''],
])('finds what is missing in %j', (fields, fault) => {
  expect(formFault({ ...filled, ...fields }, false)).toBe(fault)
})
