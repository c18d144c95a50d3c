import { expect, test } from 'vitest'
import { blockOfTask, copyBlock, emptyBlock, moveBlock, removeBlock } from './block-content.ts'
import { launchOptionOf } from './cli-launch-options.ts'
import {
  choiceOfPlan,
  defaultPlanTime,
  formOfPlan,
  missingItems,
  newPlanForm,
  nextDateForTime,
  type PlanForm,
  planInputOf,
  runsAgain,
  withChoice,
  withMode,
} from './plan-form.ts'
import { at, makePlan, run } from './plans.test-support.ts'

const NOW = at('2026-03-05T10:01')
const image = { name: 'a.png', fileUrl: 'kelvaron-file://attachments/a.png', filePath: '/a.png' }
const write = (...contents: string[]): PlanForm => ({
  ...newPlanForm(undefined, NOW),
  cwd: '/code',
  tasks: contents.map((content) => ({ ...emptyBlock(), content })),
})

test.each([
  ['2026-03-05T10:00:59', '10:30', '2026-03-05'],
  ['2026-03-05T10:01', '10:35', '2026-03-05'],
  ['2026-03-05T23:40', '00:10', '2026-03-06'],
])('a plan that is begun at %s is for %s on %s', (now, time, date) => {
  expect(defaultPlanTime(at(now))).toBe(time)
  expect(nextDateForTime(time, at(now))).toBe(date)
})

test('only what is written becomes a task, and names the plan', () => {
  const form = write('', '查清楚构建失败\n写进 build.md', ' ')
  expect(planInputOf(form, undefined)).toMatchObject({
    name: '查清楚构建失败',
    kind: 'cli_run',
    trigger: { kind: 'once', time: '10:35', date: '2026-03-05' },
    cli: { cmd: 'claude', label: 'Claude Code' },
    tasks: [{ title: '查清楚构建失败', detail: '查清楚构建失败\n写进 build.md' }],
  })
  const pictures = { ...form, tasks: [{ ...emptyBlock(), images: [image] }] }
  expect(planInputOf(pictures, undefined)).toMatchObject({ name: '编码任务', tasks: [{ title: '任务', detail: '' }] })
})

test('a folder is needed only where no saved terminal brings one', () => {
  expect(missingItems({ ...write(''), cwd: ' ' })).toEqual(['至少添加 1 项任务', '执行目录'])
  expect(missingItems({ ...write('a'), cwd: '', srcMode: 'presets' })).toEqual([])
})

test.each([
  ['nvm use 20 && codex', 'codex'],
  ['npx gemini', 'gemini'],
  ['my-agent', 'claude'],
])('the command %s is shown under %s', (command, key) => {
  expect(launchOptionOf(command).key).toBe(key)
})

test('a plan that repeats goes on repeating when its time is changed', () => {
  const plan = makePlan({ trigger: { kind: 'weekly', time: '9:00', days: [1, 3] } })
  const form = formOfPlan(plan, NOW)
  expect(form.time).toBe('09:00')
  expect(planInputOf({ ...form, time: '10:00' }, plan).trigger).toEqual({ kind: 'weekly', time: '10:00', days: [1, 3] })
})

const once = { kind: 'once', time: '09:00', date: '2026-03-04' } as const
test.each([
  ['finished', { trigger: once, enabled: false, lastRun: run }, '2026-03-06', true],
  ['missed', { trigger: once, enabled: false, lastRun: { ...run, missed: true } }, '2026-03-06', true],
  ['at work', { trigger: once, enabled: false, activeRunSessionId: 't' }, '2026-03-06', true],
  ['finished, and still for a time that is over', { trigger: once, enabled: false, lastRun: run }, '2026-03-04', false],
  ['stopped by the user', { trigger: once, enabled: false, nextFireAt: NOW + 1 }, '2026-03-06', false],
])('a plan that is %s runs again with a new date: %s', (_state, rest, date, expected) => {
  const plan = makePlan(rest)
  expect(runsAgain({ ...formOfPlan(plan, NOW), date }, plan, NOW)).toBe(expected)
})

test('a stored plan finds its saved terminal: by its id, else by folder and command, else by folder', () => {
  const choice = (id: string, cwd: string, cmd: string) => ({ id, cwd, cmd, name: id, group: 'g' })
  const choices = [choice('other', '/b', 'claude'), choice('codex', '/a', 'codex'), choice('same', '/a', 'claude')]
  const find = (rest: Parameters<typeof makePlan>[0]) => choiceOfPlan(choices, makePlan(rest))?.id
  expect(find({ presetId: 'other', cwd: '/a' })).toBe('other')
  expect(find({ presetId: 'gone', cwd: '/a' })).toBe('same')
  expect(find({ cwd: '/a', cli: { cmd: 'kimi', label: '' } })).toBe('codex')
  expect(find({ cwd: '/c' })).toBeUndefined()

  const picked = withChoice(write('a'), choices[1]!)
  expect(planInputOf(picked, undefined)).toMatchObject({ presetId: 'codex', cwd: '/a', cli: { cmd: 'codex' } })
  const custom = withMode(picked, 'custom', choices)
  expect(planInputOf(custom, undefined)).toMatchObject({ presetId: '', cwd: '', cli: { cmd: 'codex' } })
  // as Windows copies a path
  expect(planInputOf({ ...custom, cwd: '"D:\\my app"' }, undefined).cwd).toBe('D:\\my app')
})

test.each([
  [{ title: '更新依赖', detail: '更新依赖，只升补丁版本' }, '更新依赖，只升补丁版本'],
  [{ title: '更新依赖', detail: '只升补丁版本' }, '更新依赖\n只升补丁版本'],
  [{ title: '更新依赖', detail: ' ' }, '更新依赖'],
  [{ title: '照图改', detail: '', images: [image] }, '照图改'],
  [{ title: '任务', detail: '', images: [image] }, ''],
])('%j is written as %j', (task, content) => {
  expect(blockOfTask(task)).toMatchObject({ content })
})

test('blocks are moved, copied and deleted; the last one stays', () => {
  const blocks = ['1', '2', '3', '4'].map((content) => ({ ...emptyBlock(), content }))
  const texts = (list: readonly { content: string }[]) => list.map(({ content }) => content).join('')
  expect(texts(moveBlock(blocks, 0, 2))).toBe('2314')
  expect(texts(moveBlock(blocks, 3, 1))).toBe('1423')
  expect(moveBlock(blocks, 0, 4)).toBe(blocks)
  const copied = copyBlock(blocks, blocks[1]!.id)
  expect(texts(copied)).toBe('12234')
  expect(new Set(copied.map(({ id }) => id)).size).toBe(5)
  expect(texts(removeBlock(blocks, blocks[0]!.id))).toBe('234')
  expect(removeBlock(blocks.slice(0, 1), blocks[0]!.id)).toHaveLength(1)
})
