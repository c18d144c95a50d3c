/*
 * Checks the device form: which input is refused, and which of the two savers is called with what.
 * The savers are passed in as fakes, so no bridge is needed.
 */
import { expect, it, vi } from 'vitest'
import { deviceFormProblem, saveDevice } from './device-form.ts'

const saved = { deviceId: 'desktop-studio', name: '工作室', pairCode: '7C41E09B' }

// The limit applies without the prefix: 49 characters fail, while 48 after `desktop-` pass.
it.each([
  ['  ', 'studio', '本机名称不能为空'],
  ['工作室', 'desktop-', '本机编号不能为空'],
  ['工作室', 'x'.repeat(49), '编号仅限字母/数字/._-（desktop- 前缀自动添加），最长 48 字符'],
  ['工作室', `desktop-${'x'.repeat(48)}`, ''],
])('name %j with number %j: %j', (name, id, problem) => expect(deviceFormProblem({ name, id })).toBe(problem))

it('sends only what changed, and the number without its prefix', async () => {
  const setName = vi.fn(async () => ({ ok: true }))
  const setId = vi.fn(async () => ({ ok: true }))
  // Trimming the name and adding the prefix give back the saved values, so neither saver is
  // called.
  await saveDevice({ name: '工作室 ', id: 'studio' }, saved, setName, setId)
  expect(setName).not.toHaveBeenCalled()
  expect(setId).not.toHaveBeenCalled()

  for (const id of ['lab-2', ' desktop-lab-2']) {
    const result = await saveDevice({ name: '工作室', id }, saved, setName, setId)
    expect(setId).toHaveBeenLastCalledWith('lab-2')
    expect(result).toEqual({ saved: { ...saved, deviceId: 'desktop-lab-2' }, error: '' })
  }
})

it('keeps a saved name when the number is refused', async () => {
  const result = await saveDevice(
    { name: '实验室', id: 'lab' },
    saved,
    async () => ({ ok: true }),
    async () => ({ ok: false, error: '保存失败：磁盘已满' }),
  )
  expect(result).toEqual({ saved: { ...saved, name: '实验室' }, error: '保存失败：磁盘已满' })
  // No answer at all counts as a failure and gets the default text.
  const silent = await saveDevice({ name: '实验室', id: 'studio' }, saved, async () => undefined, vi.fn())
  expect(silent).toEqual({ saved, error: '本机名称保存失败' })
})
