import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TaskQueueState, TerminalSessionInfo, TermPresetGroup } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { testSettings } from '../kit/settings.test-support.ts'
import { ProjectStore } from './project-store.ts'
import { projectSessions } from './project-view.ts'

let folder: string

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'view-'))
})
afterEach(() => {
  rmSync(folder, { recursive: true })
  vi.restoreAllMocks()
})

test('each saved terminal leads to its project and shows its own agents; no project is lost', () => {
  const app = join(folder, 'app')
  mkdirSync(app)
  const preset = (id: string, cwd: string, type = 'cli' as const) => ({ id, name: '', cwd, type, cliCmd: 'claude' })
  const groups: TermPresetGroup[] = [
    { id: 'g1', name: ' ', sessions: [preset('p1', app), preset('p2', `${app}/`), preset('p3', '')] },
    { id: 'g2', name: 'Remote', sessions: [{ ...preset('p4', '/srv/app'), type: 'ssh' }, preset('p5', app)] },
    { id: 'g3', name: 'Empty' },
  ]
  const getDeviceId = () => 'd1'
  const projects = new ProjectStore({ file: join(folder, 'projects.json'), settings: testSettings(), getDeviceId })
  const { id } = projects.projectCreate({ root: app })!
  projects.projectCreate({ root: join(folder, 'gone'), name: 'gone' })

  const agent = (sessionId: string, presetId?: string) => ({ sessionId, kind: 'cli', presetId, projectId: id })
  const live = [agent('t1'), agent('t2', 'p2'), agent('t3', 'deleted'), { ...agent('t4', 'p2'), kind: 'local' }]
  const queues: Record<string, object> = {
    t1: { items: [{ status: 'executing' }] },
    t2: { items: [{ status: 'done' }], waitsFor: 'answer' },
  }
  const view = projectSessions({
    projects,
    presetGroups: () => groups,
    terminals: { shellStreamList: () => live as TerminalSessionInfo[] },
    queue: { taskQueuePeek: (sessionId) => (queues[sessionId] as TaskQueueState) ?? null },
  })
  const rows = view.groups.map(({ label, rows }) => [
    label,
    ...rows.map((row) => [
      row.name,
      row.reason ?? row.projectName,
      row.terminals,
      row.running,
      row.blocked,
      row.exists,
    ]),
  ])
  expect(rows).toEqual([
    ['未命名分组', ['app', 'app', 1, 1, 0, true], ['app', 'app', 1, 0, 1, true], ['p3', '没设目录', 0, 0, 0, true]],
    ['Remote', ['app', '远程终端，没有本地目录', 0, 0, 0, true], ['app', 'app', 1, 1, 0, true]],
    ['Empty'],
    ['未分组', ['gone', 'gone', 0, 0, 0, false]],
  ])
  expect(view.total).toBe(6)
})
