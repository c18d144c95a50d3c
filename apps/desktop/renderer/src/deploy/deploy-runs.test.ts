import type { DeployProgressEvent, DeployRunEnd, DeployTarget, PageBridge } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { listToasts } from '../widgets/toasts.ts'
import { DeployCenter } from './deploy-center.ts'
import { DeployRuns } from './deploy-runs.ts'
import { serverOf, stepOf, stubStorage, targetOf } from './records.test-support.ts'
import { isRunning, questionFor } from './run-views.ts'
import { copyOf, restoresOf, versionsOf } from './version-history.ts'

const targets = [targetOf('target'), targetOf('other')]
const plan: DeployProgressEvent = {
  type: 'plan',
  steps: ['build', 'st_backup', 'st_upload', 'verify'].map((key) => ({ key, label: key })),
}

let alerts: string[]
let storage: Map<string, string>
let center: DeployCenter
let runs: DeployRuns
let bridge: { -readonly [Method in keyof PageBridge]?: PageBridge[Method] }

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 8, 18, 15, 30) })
  alerts = []
  storage = stubStorage({ 'kelvaron-deploy-v1': { servers: [serverOf('server')], targets, versions: [] } })
  vi.stubGlobal('window', { alert: (text: string) => alerts.push(text) })
  bridge = {}
  vi.stubGlobal('kelvaron', bridge)
  center = new DeployCenter()
  runs = new DeployRuns(center)
})
afterEach(() => {
  center.dispose()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

const tell = (...events: DeployProgressEvent[]) => {
  for (const event of events) runs.follow({ targetId: 'target', ...event })
}
const runOf = (targetId = 'target') => center.state().views.runs.get(targetId)
const target = (id = 'target') => center.target(id) as DeployTarget

type End = 'done' | 'fails in the build' | 'fails after the upload' | 'fails without a word'

const ENDS: Readonly<Record<string, End>> = {
  '!': 'fails in the build',
  '?': 'fails after the upload',
  x: 'fails without a word',
}

/** Files on a server: each publish saves what it replaces, as the real one does. */
class FakeServer {
  files = 'nothing'
  readonly #backups: string[] = []

  publish(files: string, end: End): DeployRunEnd {
    tell(plan, { type: 'step', key: 'build', status: 'running' })
    if (end === 'fails in the build') return { ok: false, error: 'build' }
    const restores = [`restore ${this.#backups.push(this.files) - 1}`]
    this.files = files
    const backup = { restores, root: files }
    if (end === 'done') return { ok: true, hasChanged: true, backup }
    return { ok: false, error: 'upload', hasChanged: true, ...(end === 'fails after the upload' && { backup }) }
  }

  rollback(restores: readonly string[]): DeployRunEnd {
    tell(
      { type: 'plan', steps: [{ key: 'restore', label: 'restore' }] },
      { type: 'step', key: 'restore', status: 'ok' },
    )
    this.files = this.#backups[Number(restores[0]?.split(' ')[1])] ?? 'lost'
    return { ok: true, hasChanged: true }
  }
}

describe('going back', () => {
  /**
   * `1` publishes version 1. `!2` fails in the build, `?2` after the upload, `x2` too but without saying what was saved.
   * `~2` is published from the phone. `k2` is under way when the program is ended, `l2` has just ended.
   */
  test.each([
    ['1 2', { 1: 'back' }],
    ['1 2 3', { 1: 'back', 2: 'back' }],
    ['1 2 3 back1 4', { 1: 'back', 2: 'back', 3: 'refused' }],
    ['1 2 back1 back1', { 2: 'refused' }],
    ['1 2 back1 3 4', { 1: 'back', 2: 'refused', 3: 'back' }],
    ['1 !2 3', { 1: 'back' }],
    ['1 ?2', { 1: 'back' }],
    ['1 ?2 ?3 4', { 1: 'back' }],
    ['1 2 ?3 4 5', { 1: 'back', 2: 'back', 4: 'back' }],
    ['1 x2 3 4', { 1: 'refused', 3: 'back' }],
    ['1 k2 3 4', { 1: 'back', 3: 'back' }],
    ['1 2 k3 k4 5', { 1: 'back', 2: 'back' }],
    ['1 l2 l3 4', { 1: 'back', 2: 'back', 3: 'back' }],
    ['1 ~2 3', { 1: 'back' }],
    ['1 ~2 ~3 4 5', { 1: 'back', 4: 'back' }],
  ])('after %s, brings back the very version that was chosen, or none: %o', async (history, wanted) => {
    const server = new FakeServer()
    bridge.deployRollback = async ({ version }) => server.rollback(version.restores)
    const versionWith = (files: string) =>
      versionsOf(center.state().versions, 'target').find((version) => version.backup?.root === files)
    const publish = async (files: string, end: End) => {
      bridge.deployExecute = async () => server.publish(files, end)
      await runs.publish(target())
    }
    const publishAndCrash = async (files: string, isWhole: boolean) => {
      const stored = storage.get('kelvaron-deploy-v1') ?? ''
      const run = { runId: `run ${files}`, kind: 'publish', startedAt: Date.now() } as const
      const end = { ...server.publish(files, isWhole ? 'done' : 'fails after the upload'), runId: run.runId }
      if (isWhole) tell({ type: 'done', ...end })
      // what a page stores is on disk only some time later
      storage.set('kelvaron-deploy-v1', stored)
      center.dispose()
      center = new DeployCenter()
      runs = new DeployRuns(center)
      const retold: DeployProgressEvent[] = [
        { ...plan, run },
        { type: 'done', ...end },
      ]
      bridge.deployRunningGet = async (known = []) =>
        known.includes(run.runId) ? [] : retold.map((event) => ({ targetId: 'target', ...event }))
      for (const _start of [1, 2]) await runs.catchUp()
    }
    const goBack = async (files: string) => {
      const version = versionWith(files)
      if (version) await runs.rollback(target(), version)
    }

    for (const step of history.split(' ')) {
      vi.advanceTimersByTime(60_000)
      const files = step.replace(/\D/g, '')
      if (step.startsWith('back')) await goBack(files)
      else if (step.startsWith('~')) tell({ type: 'done', ...server.publish(files, 'done') })
      else if (/^[kl]/.test(step)) await publishAndCrash(files, step.startsWith('l'))
      else await publish(files, ENDS[step.charAt(0)] ?? 'done')
    }
    alerts = []
    const { versions } = center.state()
    for (const [files, outcome] of Object.entries(wanted)) {
      const version = versionWith(files)
      expect(version).toBeDefined()
      if (!version) continue
      const restores = restoresOf(versions, version)
      if (outcome === 'refused') expect(restores).toEqual([])
      else {
        server.rollback(restores)
        expect(server.files).toBe(files)
      }
    }
  })

  test('names all that was published here, also by another configuration: both may use one folder', async () => {
    const backup = { restores: ['cp -af /bak/shop/. /app/'] }
    bridge.deployExecute = async () => ({ ok: true, hasChanged: true, backup })
    let known: readonly string[] | undefined
    bridge.deployRollback = async ({ version }) => {
      known = version.known
      return { ok: true }
    }
    await runs.publish(target())
    await runs.publish(target('other'))
    const [, before] = versionsOf(center.state().versions, 'target')
    await runs.rollback(target(), before!)
    expect(known?.map((mark) => mark.split('/')[0])).toEqual(['other', 'target'])
  })

  test('is refused with the reason when nothing was saved', async () => {
    bridge.deployExecute = async () => ({ ok: true, hasChanged: true, backup: { restores: [] } })
    await runs.publish(target())
    vi.advanceTimersByTime(1)
    await runs.publish(target())
    const [, first] = versionsOf(center.state().versions, 'target')
    if (first) await runs.rollback(target(), first)
    expect(alerts).toEqual([expect.stringContaining('没有可以还原的备份')])
  })
})

test('a copy that a run has cleaned up brings nothing back any more', async () => {
  for (const [place, removed] of [undefined, undefined, ['shop-1']].entries()) {
    const backup = { restores: [`cp -af /bak/shop-${place + 1}/. /app/`] }
    bridge.deployExecute = async () => ({ ok: true, hasChanged: true, backup, ...(removed && { removed }) })
    vi.advanceTimersByTime(1000)
    await runs.publish(target())
  }
  const { versions } = center.state()
  const ways = versionsOf(versions, 'target').map((version) => copyOf(versions, version)?.gone ?? 'there')
  expect(ways).toEqual(['there', 'there', 'there', true])
})

test('a copy brings nothing back any more once another lies in its place, even from a run that went no further', async () => {
  const backup = { restores: ['cp -a /bak/app /app'] }
  const ways = () => {
    const { versions } = center.state()
    return versionsOf(versions, 'target').map((version) => restoresOf(versions, version).length)
  }
  const publish = (result: DeployRunEnd) => {
    bridge.deployExecute = async () => ({ ...result, backup })
    vi.advanceTimersByTime(1000)
    return runs.publish(target())
  }
  for (const _time of [1, 2]) await publish({ ok: true, hasChanged: true })
  expect(ways()).toEqual([0, 1, 0])
  await publish({ ok: false, error: 'upload' })
  expect(ways()).toEqual([0, 0, 0])
})

test('a publish that has failed is still told after the next start, with what was done', async () => {
  bridge.deployExecute = async () => {
    tell(plan, { type: 'step', key: 'build', status: 'ok' }, { type: 'step', key: 'st_upload', status: 'running' })
    return { ok: false, error: 'Pelora 中途退出', hasChanged: true }
  }
  await runs.publish(target())
  center.dispose()
  center = new DeployCenter()
  runs = new DeployRuns(center)
  bridge.deployRunningGet = async () => []
  await runs.catchUp()
  expect(runOf()).toMatchObject({ kind: 'publish', isOver: true, error: 'Pelora 中途退出' })
  expect(runOf()?.steps.map(({ status }) => status)).toEqual(['ok', 'pending', 'fail', 'pending'])
  expect(runOf('other')).toBeUndefined()
})

test('ends a run once, when it tells so, and not again when its call comes back during the next', async () => {
  const calls: ((result: DeployRunEnd) => void)[] = []
  bridge.deployExecute = () => new Promise((resolve) => calls.push(resolve))
  const first = runs.publish(target())
  tell(
    plan,
    { type: 'step', key: 'build', status: 'running' },
    { type: 'done', ok: true, hasChanged: true, backup: { restores: ['a'] } },
  )
  expect(isRunning(runOf())).toBe(false)
  expect(center.state().versions).toMatchObject([{ id: 'v20260918-1530', backup: { restores: ['a'] } }])

  const second = runs.publish(target())
  tell(plan, { type: 'step', key: 'build', status: 'running' })
  calls[0]?.({ ok: true, backup: { restores: ['a'] } })
  await first
  expect(isRunning(runOf())).toBe(true)
  calls[1]?.({ ok: false, error: 'no disk' })
  await second
  expect(runOf()).toMatchObject({ isOver: true, error: 'no disk' })
  expect(runOf()?.steps.map(({ status }) => status)).toEqual(['fail', 'pending', 'pending', 'pending'])
  expect(center.state().versions).toHaveLength(1)
})

test.each([
  ['is refused', async () => ({ ok: false, error: '正在发布中' }), '正在发布中'],
  ['breaks down', async () => Promise.reject(new Error('the main process is gone')), 'the main process is gone'],
])('a launch that %s leaves a failure, and the target can be published again', async (_, call, error) => {
  bridge.deployExecute = call
  await runs.publish(target())
  expect(runOf()).toMatchObject({ isOver: true, steps: [], error })
  expect(center.state().versions).toEqual([])
  bridge.deployExecute = async () => ({ ok: true, hasChanged: true })
  await runs.publish(target())
  expect(center.state().versions).toHaveLength(1)
})

test.each([
  [['旧文件没有备份'], ''],
  [undefined, '发布前的内容不能自动还原'],
])('a publish without a way back says so once, beside the warnings %j', async (warnings, note) => {
  const end = { ok: true, hasChanged: true, backup: { restores: [] }, ...(warnings && { warnings }) }
  bridge.deployExecute = async () => end
  await runs.publish(target())
  expect(center.state().versions).toMatchObject([{ note }])
})

test('gives each question its own text, and answers no other server with it', () => {
  const answers: unknown[][] = []
  bridge.deployAnswer = async (...args) => {
    answers.push(args)
    return { ok: true }
  }
  const ask = (targetId: string, draft = ''): DeployProgressEvent => {
    return { type: 'question', targetId, qid: `q-${targetId}`, text: 'failed', detail: '', canSkip: true, draft }
  }
  runs.follow({ ...plan, targetId: 'target' })
  runs.follow(ask('target'))
  runs.type('q-target', 'rm -rf /app/old')
  runs.follow(ask('other', 'sh stop.sh'))
  const { views } = center.state()
  expect(questionFor(views, 'target')).toMatchObject({ qid: 'q-target', answer: 'rm -rf /app/old' })
  expect(questionFor(views, 'other')).toMatchObject({ qid: 'q-other', answer: 'sh stop.sh' })

  runs.stop('target')
  expect(center.state().views.questions).toMatchObject([{ qid: 'q-other' }])
  const left = questionFor(center.state().views, 'target')
  if (left) runs.answer({ ...left, answer: '  ' }, 'retry')
  expect(answers).toEqual([['q-other', 'retry', '']])
  expect(center.state().views.questions).toEqual([])
})

test('says so when somebody else has answered first, as on the phone', async () => {
  bridge.deployAnswer = async () => ({ ok: false })
  runs.follow({ ...plan, targetId: 'target' })
  runs.follow({ type: 'question', targetId: 'target', qid: 'q', text: 'failed', detail: '', canSkip: true })
  runs.answer(questionFor(center.state().views, 'target')!, 'abort')
  await vi.waitFor(() =>
    expect(
      listToasts()
        .map(({ text }) => text)
        .join(),
    ).toContain('没有生效'),
  )
})

test('takes the configuration back that a crash has kept from the disk, and no older one', async () => {
  const put: unknown[] = []
  bridge.deployLocalStatePut = async (state) => ({ ok: put.push(state) > 0 })
  bridge.deployLocalStateGet = async () => ({ servers: [serverOf('server')], targets: [targetOf('new')], savedAt: 5 })
  await center.start()
  expect(center.state().targets).toMatchObject([{ id: 'new' }])
  center.saveTarget(targetOf('newer'))
  await center.start()
  expect(center.state().targets).toMatchObject([{ id: 'new' }, { id: 'newer' }])
  expect(put.at(-1)).toMatchObject({ targets: { length: 2 }, savedAt: Date.now() })
})

test('takes up what goes on when the page was loaded anew', async () => {
  const asked = { type: 'question', qid: 'q', text: 'failed', detail: '', canSkip: true } as const
  bridge.deployRunningGet = async () => [plan, asked].map((event) => ({ ...event, targetId: 'other' }))
  await runs.catchUp()
  expect(isRunning(runOf('other'))).toBe(true)
  expect(questionFor(center.state().views, 'other')).toMatchObject({ qid: 'q', targetId: 'other' })
})

test('follows a run of the phone to its end, and stays with the user who is busy elsewhere', async () => {
  bridge.deployExecute = () => new Promise(() => {})
  center.change({ selectedId: 'other' })
  void runs.publish(target('other'))
  tell(plan, { type: 'step', key: 'st_upload', status: 'running' }, { type: 'line', key: 'st_upload', line: 'sent' })
  expect(center.state().selectedId).toBe('other')
  expect(runOf()?.steps[2]).toMatchObject({ status: 'running', lines: ['sent'] })
  tell({ type: 'done', ok: false, error: '执行异常', hasChanged: true })
  expect(runOf()).toMatchObject({ isOver: true, error: '执行异常' })
  expect(isRunning(runOf('other'))).toBe(true)
  // half of something is on the server now
  expect(center.state().versions).toMatchObject([{ ok: false }])
})

test('writes a corrected command down with what it replaced, and into the form that the editor shows', async () => {
  const start = { ...stepOf('st_start', 'restart', ['cd /app', 'sh start.sh']), params: { dir: '/app', waitSec: 900 } }
  center.saveTarget({ ...target(), steps: [...target().steps, start] })
  bridge.deployExecute = async () => {
    tell(
      { type: 'experience', stepId: 'st_backup', index: 0, oldCmd: 'mv /app/* /b/', newCmd: 'cp -a /app /b' },
      { type: 'experience', stepId: 'st_backup', index: 9, oldCmd: 'gone', newCmd: 'nowhere' },
      { type: 'experience', stepId: 'build', index: -1, newCmd: 'make' },
      { type: 'experience', stepId: 'collect', index: -1, newCmd: 'server.js' },
      { type: 'experience', stepId: 'st_start', index: 1, oldCmd: 'sh start.sh', newCmd: 'sh run.sh' },
    )
    return { ok: true }
  }
  await runs.publish(target())
  const params = { dir: '/app', cmdsText: 'sh run.sh', waitSec: 900 }
  expect(target()).toMatchObject({
    localBuildCmd: 'make',
    artifactPath: 'server.js',
    steps: [{ commands: ['cp -a /app /b'], notes: ['执行中修正（原：mv /app/* /b/）'] }, {}, { params }],
  })
})

test('corrects the command that has failed, also when its user has put another one before it meanwhile', async () => {
  const card = (...lines: string[]) => ({ ...stepOf('st_update', 'update', lines), params: undefined })
  center.saveTarget({ ...target(), steps: [card('sh migrat.sh')] })
  bridge.deployExecute = async () => {
    center.saveTarget({ ...target(), steps: [card('unzip dist.zip', 'sh migrat.sh')] })
    tell({ type: 'experience', stepId: 'st_update', index: 0, oldCmd: 'sh migrat.sh', newCmd: 'sh migrate.sh' })
    return { ok: true }
  }
  await runs.publish(target())
  expect(target().steps[0]?.commands).toEqual(['unzip dist.zip', 'sh migrate.sh'])
})

test('keeps the last 200 lines of a step', () => {
  tell(plan, { type: 'step', key: 'build', status: 'running' })
  for (let line = 0; line < 250; line++) tell({ type: 'line', key: 'build', line: String(line) })
  const lines = runOf()?.steps[0]?.lines
  expect([lines?.length, lines?.[0], lines?.at(-1)]).toEqual([200, '50', '249'])
})
