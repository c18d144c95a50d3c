import { type DeployStep, type DeployStepKind, type DeployStepParams, makeId } from '@kelvaron/shared'
import { backupStepCommands, composeBackupNote, parseBackupStep } from './backup-card.ts'
import { gcStepCommands, healthStepCommands, parseHealthStep, parseWorkDirStep, workDirStepCommands } from './cards.ts'
import type { StepCommands } from './step-commands.ts'

/** The cards of a new configuration, in their order. */
export const DEPLOY_STEP_CATALOGUE = [
  { kind: 'backup', name: '云端备份' },
  { kind: 'upload', name: '上传文件' },
  { kind: 'update', name: '更新部署' },
  { kind: 'restart', name: '启动服务' },
  { kind: 'health', name: '健康检查' },
  { kind: 'gc', name: '删除历史' },
] as const satisfies readonly { kind: DeployStepKind; name: string }[]

const DEPLOY_STEP_KIND_LABELS: Readonly<Record<DeployStepKind, string>> = {
  backup: '云端备份',
  upload: '上传文件',
  update: '更新部署',
  restart: '启动服务',
  health: '健康检查',
  gc: '删除历史',
  custom: '自定义',
}

const givenIds = new Set<string>()

/** Progress is told by step id, so no two steps may share one. */
export function newDeployStepId(now = Date.now()): string {
  let id: string
  do id = makeId('st', 3, now)
  while (givenIds.has(id))
  givenIds.add(id)
  return id
}

export function makeDeployStep(kind: DeployStepKind, name = DEPLOY_STEP_KIND_LABELS[kind]): DeployStep {
  const params = emptyParams(kind)
  return { id: newDeployStepId(), kind, name, commands: [], notes: [], ...(params && { params }) }
}

export function hasUploadStep(steps: readonly DeployStep[] | undefined): boolean {
  return steps?.some(({ kind }) => kind === 'upload') ?? false
}

/** After what saves the old version, before what works with the new one. */
export function insertUploadStep(steps: readonly DeployStep[]): DeployStep[] {
  const upload: DeployStep = {
    id: newDeployStepId(),
    kind: 'upload',
    name: DEPLOY_STEP_KIND_LABELS.upload,
    commands: [],
    notes: [],
  }
  const firstUpdate = steps.findIndex(({ kind }) => kind === 'update')
  const lastBackup = steps.findLastIndex(({ kind }) => kind === 'backup')
  return steps.toSpliced(firstUpdate < 0 ? lastBackup + 1 : firstUpdate, 0, upload)
}

export function insertStepByKind(steps: readonly DeployStep[], kind: DeployStepKind): DeployStep[] {
  if (kind === 'upload') return insertUploadStep(steps)
  return steps.toSpliced(usualPlace(steps, kind), 0, makeDeployStep(kind))
}

/** What the card's form makes the server do. A card without a form keeps its own commands. */
export function stepParamsToCommands(step: DeployStep): StepCommands {
  const { kind, params } = step
  if (params && kind === 'backup') return backupStepCommands(params)
  if (params && (kind === 'update' || kind === 'restart')) return workDirStepCommands(params)
  if (params && kind === 'health') return healthStepCommands(params)
  if (params && kind === 'gc') return gcStepCommands(params)
  if (params && kind === 'upload') return { commands: [], notes: [], uploadPath: (params.dest ?? '').trim() }
  return { commands: [...step.commands], notes: [...step.notes] }
}

/** The form that makes these commands. None where a form would lose something: such a card stays free text. */
export function stepCommandsToParams(step: DeployStep): DeployStepParams | undefined {
  if (step.commands.length === 0) return emptyParams(step.kind)
  if (step.kind === 'backup') return parseBackupStep(step)
  if (step.kind === 'update' || step.kind === 'restart') return parseWorkDirStep(step)
  if (step.kind === 'health') return parseHealthStep(step)
  return undefined
}

function emptyParams(kind: DeployStepKind): DeployStepParams | undefined {
  switch (kind) {
    case 'upload':
      return { dest: '' }
    case 'backup': {
      const params = {
        srcDir: '',
        backupRoot: '',
        // what a service has written since stays with it
        mode: 'copy',
        scope: 'all',
        files: '',
        prefix: 'bak',
        remark: '',
      } as const
      return { ...params, note: composeBackupNote(params) }
    }
    case 'update':
    case 'restart':
      return { dir: '', cmdsText: '' }
    case 'health':
      return { url: '', expect: '' }
    case 'gc':
      return { root: '', mode: 'count', count: 5, days: 30 }
    case 'custom':
      return undefined
  }
}

function usualPlace(steps: readonly DeployStep[], kind: DeployStepKind): number {
  const firstOf = (wanted: DeployStepKind) => steps.findIndex((step) => step.kind === wanted)
  const places: Partial<Record<DeployStepKind, readonly number[]>> = {
    backup: [0],
    update: [firstOf('restart'), firstOf('health')],
    restart: [firstOf('health'), firstOf('update') < 0 ? -1 : firstOf('update') + 1],
  }
  return places[kind]?.find((place) => place >= 0) ?? steps.length
}
