import type { ProviderListAnswer, ProviderPublicView, ProviderSwitchAnswer } from '@kelvaron/shared'
import { expect, it } from 'vitest'
import { answerOf, entryOf } from './answers.test-support.ts'
import { logoLetter, logoMarkOf } from './provider-logo.ts'
import {
  describeActivation,
  isLive,
  isOverridden,
  movedOnto,
  restorableKinds,
  splitNameRemark,
  withOrder,
} from './provider-rules.ts'

const preflight = (detail: string, ok = false, transient = false): ProviderSwitchAnswer => ({
  ok: true,
  detail: '已切换',
  preflight: { ok, model: 'm', detail, transient },
})

it.each<[string, ProviderSwitchAnswer, string, string]>([
  ['a switch that failed', { ok: false, detail: '写不进去' }, 'bad', '写不进去'],
  ['a model that answers', preflight('', true), 'good', '已切换；预检通过：模型「m」可调用'],
  ['what else changes', { ok: true, detail: '已切换；对话也会', also: '；对话也会' }, 'warn', '已切换；对话也会'],
  ['a gateway that stumbles', preflight('稍后', false, true), 'warn', '配置已写入；模型「m」预检遇到临时问题：稍后'],
  [
    'an address behind a proxy',
    preflight('连不上（网络层失败）：x'),
    'warn',
    '配置已写入；模型「m」预检遇到临时问题：连不上（网络层失败）：x',
  ],
  ['a model that is refused', preflight('密钥被拒'), 'bad', '配置已写入，但模型「m」不可用：密钥被拒'],
])('reports %s', (_case, answer, tone, text) => {
  expect(describeActivation(answer)).toEqual({ tone, text })
})

it('shows only the entry in use as on, although another one has its address', () => {
  const [one, two] = [entryOf('one', 'codex'), entryOf('two', 'codex')]
  const answer = answerOf([one, two], { live: { codex: `${one.baseUrl}/` } })
  const lit = (data: ProviderListAnswer) => data.providers.filter((entry) => isLive(data, entry)).map(({ id }) => id)
  expect(lit(answer)).toEqual([])
  expect(lit({ ...answer, liveProviderId: { ...answer.liveProviderId, codex: 'two' } })).toEqual(['two'])
})

it('names an entry that another program has pushed aside', () => {
  const entry = entryOf('one')
  const state = { ...answerOf([]).state, claude: { activeId: 'one', status: 'external' } as const }
  const answer = answerOf([entry], { state })
  expect(isOverridden(answer, entry)).toBe(true)
  expect(isOverridden({ ...answer, liveProviderId: { ...answer.liveProviderId, claude: 'one' } }, entry)).toBe(false)
})

it('promises to restore only what will be restored', () => {
  const live = { claude: 'https://other.example', codex: 'https://other.example' }
  const state = { ...answerOf([]).state, kimi: { activeId: 'k', status: 'external' } as const }
  expect(restorableKinds(answerOf([], { live, state }))).toEqual(['claude', 'kimi'])
})

it('splits a remark from a name', () => {
  expect(splitNameRemark('DeepSeek ·  主力号')).toEqual({ main: 'DeepSeek', remark: '主力号' })
  expect(splitNameRemark('甲・乙·丙')).toEqual({ main: '甲', remark: '乙·丙' })
  expect(splitNameRemark('· 无名')).toEqual({ main: '· 无名', remark: '' })
})

it('gives a dragged entry the place of the one under it, and leaves the other agents alone', () => {
  expect(movedOnto(['a', 'b', 'c'], 'a', 'c')).toEqual(['b', 'c', 'a'])
  expect(movedOnto(['a', 'b', 'c'], 'c', 'a')).toEqual(['c', 'a', 'b'])
  const all: ProviderPublicView[] = [entryOf('a'), entryOf('x', 'kimi'), entryOf('b'), entryOf('c')]
  expect(withOrder(all, 'claude', ['b', 'c', 'a']).map(({ id }) => id)).toEqual(['b', 'x', 'c', 'a'])
})

it('marks an entry by its vendor, else by the first sign that says something', () => {
  expect(logoMarkOf('主力', 'https://api.DeepSeek.example').kind).toBe('deepseek')
  expect(logoMarkOf('kimi', 'https://relay.example/anthropic').kind).toBe('kimi')
  expect(['（公司）中转', ' relay', '🚀', ''].map(logoLetter)).toEqual(['公', 'R', '🚀', '?'])
})
