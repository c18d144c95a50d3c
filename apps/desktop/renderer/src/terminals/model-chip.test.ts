import { type ProviderListAnswer, type ProviderPublicView, perAgent } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { describeChip, placeChipMenu, providerFault } from './model-chip.ts'

const provider = (id: string, name: string): ProviderPublicView => ({
  id,
  name,
  cli: 'claude',
  model: 'm',
  hasKey: true,
  baseUrl: '',
  createdAt: '',
  updatedAt: '',
})

function answer(liveId: string | null, address = ''): ProviderListAnswer {
  const off = { activeId: null, status: 'off' } as const
  return {
    providers: [provider('a', '甲'), provider('b', '乙')],
    state: perAgent(() => off),
    live: address ? { claude: address } : {},
    liveProviderId: perAgent((cli) => (cli === 'claude' ? liveId : null)),
    templates: perAgent(() => []),
    obstacles: {},
    safeStorageAvailable: true,
  }
}

test.each([
  ['not loaded', undefined, null, null, '模型', '本终端模型：官方模型', false],
  ['follows the default', answer('a'), null, 'a', '甲', '本终端：甲 · m（来自设置里的默认值）', false],
  ['the default has changed', answer('b'), null, 'a', '甲', '设置里的模型已变化', true],
  ['goes along with the default', answer('b'), null, null, '乙', '本终端：乙 · m（来自设置里的默认值）', false],
  ['runs its own', answer('a'), 'b', 'b', '乙', '本终端：乙 · m', false],
  ['its own comes with the restart', answer('a'), 'b', 'a', '乙', '（当前仍为 甲）', true],
  ['its own replaces the official one', answer(null), 'b', null, '乙', '（当前仍为 原默认值）', true],
  ['its own was deleted', answer('a'), 'x', 'x', '供应商不可用', '已选供应商不可用', false],
  ['the default was deleted', answer(null), null, 'x', '供应商不可用', '本终端仍在使用它', true],
  ['a foreign gateway', answer(null, 'https://gw.example:8443/v1'), null, null, 'gw.example:8443', 'gw.example', false],
])('%s', (_case, list, providerId, effectiveProviderId, text, tooltip, isPending) => {
  const view = describeChip(list, { cli: 'claude', providerId, effectiveProviderId, configPending: false })
  expect(view).toEqual({ text, tooltip: expect.stringContaining(tooltip), isPending })
})

test.each([
  ['opens upwards', { top: 400, bottom: 422 }, { top: 0, bottom: 572 }, 1000, { up: true, maxHeight: 390 }],
  ['no room anywhere', { top: 50, bottom: 72 }, { top: 0, bottom: 172 }, 1000, { up: false, maxHeight: 140 }],
  ['a low window', { top: 50, bottom: 72 }, { top: 40, bottom: 700 }, 500, { up: false, maxHeight: 310 }],
])('the menu %s', (_case, chip, area, height, place) => {
  expect(placeChipMenu(chip, area, height)).toEqual(place)
})

test('a provider needs a key and a model', () => {
  expect(
    [
      { hasKey: false, model: 'm' },
      { hasKey: true, model: '' },
      { hasKey: true, model: 'm' },
    ].map(providerFault),
  ).toEqual(['未配置 API Key', '未填写模型名', ''])
})
