import { expect, test } from 'vitest'
import { buildDeployExport, importDeployBundle } from './deploy-bundle.ts'
import { serverOf, stepOf, targetOf } from './records.test-support.ts'

const target = targetOf('t-1', {
  localBuildCmd: 'secret-build',
  localArtifactDir: '/home/me',
  steps: [{ ...stepOf('st_1', 'restart', ['sh a.sh']), params: { dir: '/app', cmdsText: 'sh a.sh' } }],
})
const server = serverOf('s-1', { sshPasswordEnc: 'blob', passwordSet: true })
const written = () => JSON.parse(JSON.stringify(buildDeployExport(target, server)))

test('hands on the server and the steps, and nothing that belongs to this computer', () => {
  const text = JSON.stringify(written())
  for (const own of ['blob', 'secret-build', '/home/me', 'passwordSet']) expect(text).not.toContain(own)

  const { target: imported, serverToCreate, serverId } = importDeployBundle(written(), [])
  expect(serverToCreate).toMatchObject({ host: 's-1.example', port: 22, user: 'root', id: serverId })
  expect(imported).toMatchObject({ serverId, name: 't-1', steps: [{ commands: ['sh a.sh'], params: { dir: '/app' } }] })
  expect(imported.steps[0]?.id).not.toBe('st_1')

  const again = importDeployBundle(written(), serverToCreate ? [serverToCreate] : [])
  expect(again).toMatchObject({ serverId, target: { serverId } })
  expect(again.serverToCreate).toBeUndefined()
  const namesake = importDeployBundle(written(), [serverOf('s-1', { host: 'other' })])
  expect(namesake.serverToCreate?.name).toBe('s-1（导入）')
})

test('repairs the steps of a damaged file, each note staying with its command', () => {
  const file = written()
  file.target.steps = [
    null,
    'text',
    { kind: 'explode', commands: ['one', 7, 'two'], notes: [{}, 'seven', 'second'], params: ['x'] },
    { kind: 'gc', name: 'clean', params: { root: 5, mode: 'all', count: 'x', days: 3 } },
  ]
  expect(importDeployBundle(file, []).target.steps).toMatchObject([
    { kind: 'custom', name: '', commands: ['one', 'two'], notes: ['', 'second'] },
    { kind: 'gc', name: 'clean', commands: [], notes: [], params: { days: 3 } },
  ])
})

test.each([
  [null, '缺少导出标识'],
  [{ ...written(), type: 'other' }, '缺少导出标识'],
  [{ ...written(), version: 2 }, 'v2'],
  [{ ...written(), target: { name: ' ', steps: [] } }, '缺发布流程或名称'],
  [{ ...written(), target: { name: 'a', steps: 'x' } }, '缺发布流程或名称'],
  [JSON.parse(JSON.stringify(buildDeployExport(target, undefined))), '没有服务器信息'],
])('refuses what is no such file, and says why (%#)', (file, reason) => {
  expect(() => importDeployBundle(file, [])).toThrow(reason)
})
