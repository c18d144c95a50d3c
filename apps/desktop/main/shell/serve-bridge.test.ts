import { bridgeFamilies, bridgeTable } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { type ServedFamilies, serveBridge } from './serve-bridge.ts'

const warn = vi.spyOn(console, 'warn')
beforeEach(() => void warn.mockReturnValue())
afterEach(() => void warn.mockReset())

/** Every handler answers what it was given. */
function pages() {
  const host = new MemoryHost()
  const window = host.createWindow({ title: '', width: 9, height: 9, show: true })
  const echo = (...args: unknown[]) => args.slice(0, -1)
  const families = Object.entries(bridgeFamilies).map(([family, rows]) => [
    family,
    Object.fromEntries(Object.keys(rows).map((method) => [method, echo])),
  ])
  serveBridge(host, Object.fromEntries(families) as ServedFamilies)
  return (method: string, ...args: unknown[]) => host.receive(method, args, window)
}

test('handlers get records that are what their type says', async () => {
  const ask = pages()
  const image = { name: 'a.png', fileUrl: 'kelvaron-file://attachments/1' }
  const task = { title: 'x', detail: 7, quote: {}, images: [image, null, {}], parts: 'none', origin: 'plan' }
  expect(await ask('taskAdd', 'tsh_1', task)).toStrictEqual([
    'tsh_1',
    { title: 'x', images: [{ ...image, filePath: '' }] },
  ])
  expect(await ask('taskStop', 'tsh_1')).toStrictEqual(['tsh_1', undefined])
  const group = { id: 'g', name: 'G', sessions: [{ id: 's', name: 'S', later: 1 }, null], more: true }
  expect(await ask('presetReplace', [group, { id: 'b' }])).toStrictEqual([
    [{ ...group, sessions: [{ id: 's', name: 'S', later: 1 }] }],
  ])
  expect(warn).not.toHaveBeenCalled()
})

test('what can’t be read is refused in one line that doesn’t tell it', async () => {
  const ask = pages()
  expect(await ask('taskAdd', 'tsh_1', 'sk-secret')).toBeUndefined()
  expect(await ask('safeEncrypt', { password: 'sk-secret' })).toBeUndefined()
  expect(await ask('cliProviderDuplicate', '')).toEqual({ ok: false, error: '参数不合法' })
  expect(await ask('cliProviderSave', { cli: 'other' })).toEqual({ ok: false, error: '未知的 CLI 类型' })
  expect(warn.mock.calls).toEqual([
    ['[Bridge] taskAdd refused, argument 2: it should be Object'],
    ['[Bridge] safeEncrypt refused, argument 1: it should be string'],
    [expect.stringContaining('cliProviderDuplicate refused')],
    [expect.stringContaining('cliProviderSave refused, argument 1: cli should be')],
  ])
})

test('a method that nobody serves answers nothing, quietly', async () => {
  expect(await pages()('noSuchMethod', 30)).toBeUndefined()
  expect(warn).not.toHaveBeenCalled()
})

test('no two families have a method of the same name', () => {
  const methods = Object.values(bridgeFamilies).flatMap((rows) => Object.keys(rows))
  expect(methods.toSorted()).toEqual(Object.keys(bridgeTable).toSorted())
})
