import type { DeployVersion } from '@kelvaron/shared'
import { afterEach, expect, test, vi } from 'vitest'
import { emptyDeployStore, loadDeployStore, saveDeployStore } from './deploy-store.ts'
import { serverOf, stepOf, stubStorage, targetOf, versionOf } from './records.test-support.ts'

const KEY = 'kelvaron-deploy-v1'
afterEach(() => void vi.unstubAllGlobals())

test('keeps servers, targets and the ways back when the storage is full, and the newest logs as long as it can', () => {
  const lines = Array.from({ length: 100 }, (_, line) => `a line of the log, number ${line}`)
  const versions = Array.from({ length: 20 }, (_, at): DeployVersion => {
    const steps = [{ key: 'st_1', label: 'one', status: 'ok' as const, lines }]
    return versionOf(`v${at}`, at, { steps, backup: { restores: [`cp /b/${at} /app`] } })
  })
  const store = { servers: [serverOf('server')], targets: [targetOf('target')], versions }
  const oneVersion = JSON.stringify(versions[0]).length

  stubStorage({}, oneVersion * 8)
  const kept = saveDeployStore(store)
  const loaded = loadDeployStore()
  expect(loaded.servers).toEqual(store.servers)
  expect(loaded.targets).toMatchObject([{ id: 'target' }])
  expect(loaded.versions.map(({ backup }) => backup)).toEqual(versions.map(({ backup }) => backup))
  expect(loaded.versions.at(-1)?.steps[0]?.lines).toEqual(lines)
  expect(kept?.map(({ steps }) => steps)).toEqual(loaded.versions.map(({ steps }) => steps))

  // and so it goes on for months
  let older = loaded.versions
  for (let at = 20; at < 60; at++) {
    older = saveDeployStore({ ...store, versions: [...older, { ...versions[0]!, id: `v${at}`, at }] }) ?? []
    expect(older.slice(-2).map(({ steps }) => steps[0]?.lines)).toEqual([lines, lines])
  }

  stubStorage({}, 4000)
  expect(saveDeployStore(store)).toHaveLength(20)
  expect(loadDeployStore().targets).toHaveLength(1)

  stubStorage({}, 10)
  expect(saveDeployStore(store)).toBeUndefined()
})

test.each(['{"servers": [', 'null', '[]'])('keeps a copy of what it cannot read: %s', (text) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const storage = stubStorage({ [KEY]: text })
  expect(loadDeployStore()).toEqual(emptyDeployStore)
  expect(storage.get(`${KEY}.corrupt-backup`)).toBe(text)
})

test('a damaged entry hides no other one, and is still there after the next change', () => {
  const [server, target, version] = [serverOf('server'), targetOf('target'), versionOf('v1', 1, { key: 'k1' })]
  const damaged = [{ id: 7, name: 'of another version' }, null]
  const lists = { servers: [...damaged, server], targets: [...damaged, target], versions: [...damaged, version] }
  const storage = stubStorage({ [KEY]: lists })
  const loaded = loadDeployStore()
  expect(loaded).toMatchObject({ servers: [server], targets: [{ id: 'target' }], versions: [version] })

  saveDeployStore({ ...loaded, targets: [...loaded.targets, targetOf('new')] })
  const kept = JSON.parse(storage.get(KEY)!)
  for (const list of [kept.servers, kept.targets, kept.versions]) expect(list).toEqual(expect.arrayContaining(damaged))
  expect(loadDeployStore()).toMatchObject({ targets: [{ id: 'target' }, { id: 'new' }], versions: [version] })
})

test('gives targets of older forms their cards', () => {
  const { steps: _, ...older } = targetOf('older', { source: 'none' })
  stubStorage({
    [KEY]: {
      servers: 'none',
      targets: [
        { ...older, preCmd: 'stop.sh', postCmd: 'start.sh', healthUrl: 'http://a/up' },
        targetOf('renamed', { steps: [{ ...stepOf('st_1', 'upload'), name: '上传目标' }] }),
        targetOf('without', { uploadPath: '/app', steps: [stepOf('st_1', 'backup'), stepOf('st_2', 'update')] }),
      ],
    },
  })
  const { servers, targets } = loadDeployStore()
  expect(servers).toEqual([])
  expect(targets.map(({ steps }) => steps.map(({ kind }) => kind))).toEqual([
    ['custom', 'backup', 'update', 'restart', 'health', 'gc'],
    ['upload'],
    ['backup', 'upload', 'update'],
  ])
  expect(targets[0]?.steps.flatMap(({ commands }) => commands)).toEqual(['stop.sh', 'start.sh', 'curl http://a/up'])
  expect(targets[1]?.steps[0]?.name).toBe('上传文件')
})

test('closes the steps of a version whose page went away, and stores whole characters only', () => {
  const steps = [{ key: 'a', label: 'a', status: 'running' as const, lines: ['cut \ud83d'] }]
  const storage = stubStorage()
  saveDeployStore({ ...emptyDeployStore, versions: [versionOf('v1', 1, { steps, note: '真实发布' })] })
  expect(storage.get(KEY)).toContain('cut \ufffd')
  expect(loadDeployStore().versions).toMatchObject([{ note: '', steps: [{ status: 'ok' }] }])
})

test('the way back of a run that was once noted on the version before it is still there', () => {
  const backup = { restores: ['cp -a /b/site/. /site/'] }
  stubStorage({ [KEY]: { versions: [{ ...versionOf('v1', 1, { key: 'k1' }), overrun: backup }] } })
  expect(loadDeployStore().versions).toMatchObject([{ backup, replacedKey: 'k1', ok: false }, { key: 'k1' }])
})

test('an older clean-up card touches only backups of its own, however others call theirs', () => {
  const backup = { backupRoot: '/bak', srcDir: '/app', scope: 'all', mode: 'move', prefix: 'shop' } as const
  const cleanUp = { root: '/bak', mode: 'count', count: 2 } as const
  const steps = [
    { ...stepOf('st_1', 'backup', ['mv /app/* /bak/']), params: backup },
    { ...stepOf('st_2', 'gc', ['ls -1dt ./* | xargs rm -rf']), params: cleanUp },
    // two with one name once rested
    { ...stepOf('st_3', 'gc', []), params: cleanUp },
  ]
  stubStorage({ [KEY]: { servers: [], targets: [{ ...targetOf('a'), steps }], versions: [] } })
  const [, ...cleanUps] = loadDeployStore().targets[0]!.steps.map(({ commands }) => commands.join())
  const own = expect.stringMatching(/grep -Fxf .own-backups .*\^shop-\[0-9\]/)
  expect(cleanUps).toEqual([own, own])
})
