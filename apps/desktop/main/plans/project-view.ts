import { existsSync } from 'node:fs'
import {
  type LiveSessionGroupRow,
  nameInPath,
  type ProjectRecord,
  type SessionGroup,
  type SessionGroupRow,
  type TerminalSessionInfo,
  type TermPresetGroup,
  type TermPresetSession,
} from '@kelvaron/shared'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { ProjectStore } from './project-store.ts'
import { rootKey } from './project-store-folders.ts'

const UNGROUPED_LABEL = '未分组'

export interface ProjectViewDeps {
  readonly projects: Pick<ProjectStore, 'projectList' | 'projectByRoot' | 'projectGet'>
  readonly presetGroups: () => readonly TermPresetGroup[]
  readonly terminals: Pick<Terminals, 'shellStreamList'>
  readonly queue: Pick<TaskQueue, 'taskQueuePeek'>
}

interface LiveAgent extends Pick<TerminalSessionInfo, 'sessionId' | 'presetId'> {
  readonly cwd: string
}

/** The projects in the order in which the user keeps the saved terminals, with what goes on in each. */
export function projectSessions(deps: ProjectViewDeps) {
  const { projects, queue } = deps
  const groups = buildSessionGroups(projects, deps.presetGroups())
  const agents = attributeSessionsToRows(groups, liveAgents(groups, deps.terminals))

  const withState = (row: SessionGroupRow): LiveSessionGroupRow => {
    const sessionIds = agents.get(rowKey(row)) ?? []
    const queues = sessionIds.map((sessionId) => queue.taskQueuePeek(sessionId))
    const isAt = (status: string) => (state: (typeof queues)[number]) =>
      state?.items.some((task) => task.status === status) === true
    const isReviewed = isAt('needs_review')
    const isHeldUp = (state: (typeof queues)[number]) => state?.waitsFor === 'answer' || state?.waitsFor === 'panel'
    const root = row.projectId && projects.projectGet(row.projectId)?.root
    return {
      ...row,
      terminals: sessionIds.length,
      running: queues.filter(isAt('executing')).length,
      blocked: queues.filter((state) => isReviewed(state) || isHeldUp(state)).length,
      exists: !row.projectId || (Boolean(root) && existsSync(root || '')),
    }
  }
  const live = groups.map((group) => ({ ...group, rows: group.rows.map(withState) }))
  return { groups: live, total: live.reduce((sum, { count }) => sum + count, 0), serverTime: new Date().toISOString() }
}

/** One row for each saved terminal. Projects that none leads to stand in a group of their own, so that none is lost. */
function buildSessionGroups(
  projects: Pick<ProjectStore, 'projectList' | 'projectByRoot'>,
  presetGroups: readonly TermPresetGroup[],
): readonly SessionGroup[] {
  const referenced = new Set<string>()
  const groups = presetGroups.map(({ name, sessions = [] }) => {
    const rows = sessions.map((preset) => {
      const project = projects.projectByRoot(preset.cwd ?? '')
      if (project) referenced.add(project.id)
      return toRow(preset, project)
    })
    return groupOf(name.trim() || '未命名分组', rows)
  })
  const others = projects.projectList().filter(({ id }) => !referenced.has(id))
  return others.length > 0 ? [...groups, groupOf(UNGROUPED_LABEL, others.map(rowOfProject))] : groups
}

function toRow(preset: TermPresetSession, project: ProjectRecord | undefined): SessionGroupRow {
  const { id: presetId, type: kind = 'local' } = preset
  const cwd = preset.cwd?.trim() ?? ''
  const cliCmd = preset.cliCmd || undefined
  const name = preset.name.trim() || nameInPath(cwd) || cwd || presetId
  const row = { presetId, name, kind, cwd, ...(cliCmd && { cliCmd }) }
  if (kind === 'ssh') return { ...row, selectable: false, reason: '远程终端，没有本地目录' }
  if (!cwd) return { ...row, selectable: false, reason: '没设目录' }
  if (!project) return { ...row, selectable: false, reason: '目录在本机找不到对应项目' }
  return { ...row, projectId: project.id, projectName: project.name, selectable: true }
}

function rowOfProject({ id, name, root, defaultCli }: ProjectRecord): SessionGroupRow {
  const row = { name, kind: 'project', cwd: root, projectId: id, projectName: name, selectable: true } as const
  return defaultCli ? { ...row, cliCmd: defaultCli } : row
}

function groupOf(label: string, rows: readonly SessionGroupRow[]): SessionGroup {
  return { label, count: rows.length, rows }
}

function rowKey({ presetId, projectId = '' }: SessionGroupRow): string {
  return presetId ?? `pj:${projectId}`
}

/** Each agent once, with the folder of the first row that leads to it. */
function liveAgents(groups: readonly SessionGroup[], terminals: ProjectViewDeps['terminals']): readonly LiveAgent[] {
  const live = terminals.shellStreamList().filter(({ kind }) => kind === 'cli')
  const agents = new Map<string, LiveAgent>()
  for (const { projectId, cwd } of groups.flatMap(({ rows }) => rows)) {
    if (!projectId || !cwd) continue
    for (const { sessionId, presetId } of live.filter((terminal) => terminal.projectId === projectId)) {
      if (!agents.has(sessionId)) agents.set(sessionId, { sessionId, presetId, cwd })
    }
  }
  return [...agents.values()]
}

/**
 * An agent belongs to the saved terminal from which it was opened. One that was opened without any counts on the first
 * row of its folder, in each group that has the folder.
 */
function attributeSessionsToRows(
  groups: readonly SessionGroup[],
  live: readonly LiveAgent[],
): ReadonlyMap<string, readonly string[]> {
  const folderOf = (cwd: string) => cwd && rootKey(cwd, process.platform)
  const rows = new Map<string, readonly string[]>()
  for (const group of groups) {
    const folders = new Set<string>()
    for (const row of group.rows) {
      const folder = folderOf(row.cwd)
      const isFirst = folder !== '' && !folders.has(folder)
      folders.add(folder)
      const own = live.filter(({ presetId, cwd }) =>
        presetId ? presetId === row.presetId : isFirst && folderOf(cwd) === folder,
      )
      rows.set(
        rowKey(row),
        own.map(({ sessionId }) => sessionId),
      )
    }
  }
  return rows
}
