import type { DeployStep, DeployStepParams, DeployTarget, ProjectProfile } from '@kelvaron/shared'
import { commandsIn } from '@kelvaron/shared/command-line'
import { composeBackupNote } from './backup-card.ts'
import { parseWorkDirStep } from './cards.ts'
import {
  DEPLOY_STEP_CATALOGUE,
  hasUploadStep,
  insertStepByKind,
  insertUploadStep,
  makeDeployStep,
  stepCommandsToParams,
  stepParamsToCommands,
} from './deploy-model.ts'
import type { StepCommands } from './step-commands.ts'
import { stepTextToCommands } from './step-text.ts'

/** A project folder on this computer, and how it is built. */
export interface BuildCard {
  readonly id: string
  readonly name: string
  readonly dir: string
  readonly cmd: string
  /** What it makes, seen from the folder; empty: that is found out in the run. */
  readonly artifact: string
}

type EditorSource = 'local' | 'none'

export const DEPLOY_SOURCE_TABS = [
  { value: 'local', label: '项目发布', title: '本地编译 → 上传 → 更新部署：把新版本发上去' },
  { value: 'none', label: '项目重启', title: '只按卡片执行命令（改配置后重启的场景）' },
] as const satisfies readonly { value: EditorSource; label: string; title: string }[]

/** All that the editor knows of a configuration until it is saved. */
export interface EditorForm {
  readonly name: string
  readonly group: string
  readonly source: EditorSource
  readonly builds: readonly BuildCard[]
  /** The build card whose output is uploaded. */
  readonly uploadBind: string
  readonly steps: readonly DeployStep[]
  /** By step: what is being typed into a card without a form. */
  readonly typed: Readonly<Record<string, string>>
  /** Says where the build cards stand among the steps, whose own order is that of the run. */
  readonly flowOrder: readonly string[]
  /** When the last check passed; gone with the next change. */
  readonly verifiedAt: number | undefined
}

const BUILD_NAME = '本地编译'
export const DEFAULT_WAIT_SEC = 600

export function openEditorForm(target: DeployTarget | undefined): EditorForm {
  const uploads = target?.source === 'local' && hasUploadStep(target.steps)
  const hasBuild = !target || uploads || target.localArtifactDir?.trim() || target.localBuildCmd?.trim()
  const build = {
    id: 'build',
    name: BUILD_NAME,
    dir: target?.localArtifactDir ?? '',
    cmd: target?.localBuildCmd ?? '',
    artifact: target?.artifactPath ?? '',
  }
  return {
    name: target?.name ?? '',
    group: target?.group ?? '',
    source: target?.source === 'none' ? 'none' : 'local',
    builds: hasBuild ? [build] : [],
    uploadBind: target?.uploadBind ?? '',
    steps: openSteps(target),
    typed: {},
    flowOrder: target?.flowOrder ?? [],
    verifiedAt: target?.verifiedAt,
  }
}

function openSteps(target: DeployTarget | undefined): DeployStep[] {
  const stored = target?.steps.length
    ? target.steps
    : DEPLOY_STEP_CATALOGUE.filter(({ kind }) => kind !== 'upload' || !target || target.source === 'local').map(
        ({ kind, name }) => makeDeployStep(kind, name),
      )
  const steps = stored.map((step): DeployStep => {
    const params = step.params ?? stepCommandsToParams(step)
    if (!params) return step
    // older cards have their place on the server beside the form
    const dest = step.kind === 'upload' && !params.dest ? (step.uploadPath ?? target?.uploadPath) : undefined
    return { ...step, params: dest ? { ...params, dest } : params }
  })
  const { keepVersions = 0, keepDays = 0, backupRoot = '' } = target ?? {}
  if (steps.some(({ kind }) => kind === 'gc') || (keepVersions <= 0 && keepDays <= 0)) return steps
  const cleanUp = makeDeployStep('gc')
  const mode = keepDays > 0 ? 'days' : 'count'
  const params = { root: backupRoot, mode, count: keepVersions || 5, days: keepDays || 30 } as const
  return [...steps, { ...cleanUp, params }]
}

/** The build card whose output the upload sends. */
export function boundBuild({ builds, uploadBind }: EditorForm): BuildCard | undefined {
  return builds.find(({ id }) => id === uploadBind) ?? builds[0]
}

export function changeBuild(form: EditorForm, id: string, fields: Partial<BuildCard>): EditorForm {
  return unverified({
    ...form,
    builds: form.builds.map((build) => (build.id === id ? { ...build, ...fields } : build)),
  })
}

export function changeStep(form: EditorForm, id: string, change: (step: DeployStep) => DeployStep): EditorForm {
  return { ...form, steps: form.steps.map((step) => (step.id === id ? change(step) : step)) }
}

/** The card's commands follow its fields at once. */
export function changeParams(form: EditorForm, id: string, fields: DeployStepParams): EditorForm {
  return unverified(changeStep(form, id, (step) => withParams(step, fields)))
}

function withParams(step: DeployStep, fields: DeployStepParams): DeployStep {
  return step.params ? withCommands({ ...step, params: { ...step.params, ...fields } }) : step
}

function withCommands(step: DeployStep): DeployStep {
  const { commands, notes } = stepParamsToCommands(step)
  return { ...step, commands, notes }
}

export function typeCommands(form: EditorForm, id: string, text: string): EditorForm {
  const typed = { ...form.typed, [id]: text }
  return unverified(changeStep({ ...form, typed }, id, (step) => ({ ...step, ...stepTextToCommands(text) })))
}

export function changeSource(form: EditorForm, source: EditorSource): EditorForm {
  const needsUpload = source === 'local' && form.source !== 'local' && !hasUploadStep(form.steps)
  return { ...form, source, steps: needsUpload ? openedUpload(insertUploadStep(form.steps)) : form.steps }
}

/** An upload that was put in comes without its form. */
function openedUpload(steps: readonly DeployStep[]): DeployStep[] {
  return steps.map((step) =>
    step.kind === 'upload' && !step.params ? { ...step, params: { dest: step.uploadPath ?? '' } } : step,
  )
}

export function removeCard(form: EditorForm, key: string): EditorForm {
  const { [key]: _dropped, ...typed } = form.typed
  return unverified({
    ...form,
    builds: form.builds.filter(({ id }) => id !== key),
    uploadBind: form.uploadBind === key ? '' : form.uploadBind,
    steps: form.steps.filter(({ id }) => id !== key),
    typed,
  })
}

/** What the list of cards to add offers. `restart2` is one more restart, `custom` takes free commands. */
export type AddedCard = 'build' | 'backup' | 'upload' | 'update' | 'restart' | 'health' | 'gc' | 'restart2' | 'custom'

export const SECOND_RESTART = '重启服务'
const COMMAND_NAME = '执行命令'

export function addCard(form: EditorForm, card: AddedCard, now = Date.now()): EditorForm {
  if (card === 'build') {
    const count = form.builds.length + 1
    let id = `build_${now}`
    while (form.builds.some((build) => build.id === id)) id += '0'
    const build = { id, name: count === 1 ? BUILD_NAME : `${BUILD_NAME} ${count}`, dir: '', cmd: '', artifact: '' }
    return unverified({ ...form, builds: [...form.builds, build], flowOrder: [id, ...form.flowOrder] })
  }
  return unverified({ ...form, steps: openedUpload(withAdded(form.steps, card)) })
}

function withAdded(steps: readonly DeployStep[], card: Exclude<AddedCard, 'build'>): DeployStep[] {
  switch (card) {
    case 'gc': {
      const count = steps.filter(({ kind }) => kind === 'gc').length
      return [...steps, count === 0 ? makeDeployStep('gc') : makeDeployStep('gc', `删除历史 ${count + 1}`)]
    }
    case 'restart2':
      return [...steps, makeDeployStep('restart', SECOND_RESTART)]
    case 'custom': {
      const count = steps.filter(({ name }) => name.startsWith(COMMAND_NAME)).length
      return [...steps, makeDeployStep('custom', `${COMMAND_NAME} ${count + 1}`)]
    }
    default:
      return insertStepByKind(steps, card)
  }
}

/** What was shown in a rehearsal becomes the card's commands. */
export function applyRehearsal(form: EditorForm, id: string, { commands, notes }: StepCommands): EditorForm {
  const { [id]: _dropped, ...typed } = form.typed
  return unverified(
    changeStep({ ...form, typed }, id, (step) => {
      if (step.kind !== 'restart' && step.kind !== 'update') {
        const { params: _form, ...rest } = step
        return { ...rest, commands, notes }
      }
      const lines = commands.map((command) => command.trim())
      const read = parseWorkDirStep({ commands: lines }) ?? { dir: '', cmdsText: lines.join('\n') }
      const keepsDir = !read.dir && lines.length > 0 && commandsIn(lines[0] ?? '')[0]?.program !== 'cd'
      const dir = keepsDir ? (step.params?.dir ?? '') : read.dir
      return withCommands({ ...step, params: { ...step.params, cmdsText: read.cmdsText, dir } })
    }),
  )
}

/** Commands that a review suggests go to the first card that can take them, else between upload and restart. */
export function applySuggestion(form: EditorForm, suggested: readonly string[]): EditorForm {
  const commands = suggested.map((command) => command.trim()).filter(Boolean)
  if (commands.length === 0) return form
  const update = form.steps.find(({ kind, params }) => kind === 'update' && params)
  if (update) {
    const lines = [update.params?.cmdsText?.trim() ?? '', ...commands].filter(Boolean)
    return changeParams(form, update.id, { cmdsText: lines.join('\n') })
  }
  const card = { ...makeDeployStep('custom', '解压/改名'), commands, notes: [] }
  const lastUpload = form.steps.findLastIndex(({ kind }) => kind === 'upload')
  return unverified({
    ...form,
    steps: form.steps.toSpliced(lastUpload < 0 ? form.steps.length : lastUpload + 1, 0, card),
  })
}

export function uploadDest({ steps }: EditorForm): string {
  return steps.find(({ kind, params }) => kind === 'upload' && params)?.params?.dest?.trim() ?? ''
}

/** The folder for backups is also the one in which old versions are cleaned up, unless another was chosen. */
export function setBackupRoot(form: EditorForm, id: string, backupRoot: string): EditorForm {
  const changed = changeParams(form, id, { backupRoot })
  const cleanUp = changed.steps.find(({ kind, params }) => kind === 'gc' && params && !params.root?.trim())
  return cleanUp ? changeParams(changed, cleanUp.id, { root: backupRoot }) : changed
}

export function isStepComplete(step: DeployStep): boolean {
  const { kind, params } = step
  const has = (...fields: (string | undefined)[]) => fields.every((field) => field?.trim())
  if (kind === 'upload') return has(params?.dest)
  // some folders are never cleaned up: then there is nothing to run
  if (kind === 'gc') return has(params?.root) && stepParamsToCommands(step).commands.length > 0
  if (!params) return step.commands.length > 0
  if (kind === 'backup') return has(params.srcDir, params.backupRoot)
  if (kind === 'health') return has(params.url)
  if (kind === 'restart') return has(params.cmdsText)
  if (kind === 'update') return has(params.dir) || has(params.cmdsText)
  return step.commands.length > 0
}

/** The user has written something into it. */
export function isStepFilled({ params, commands }: DeployStep): boolean {
  if (!params) return commands.length > 0
  const { dest, srcDir, backupRoot, dir, cmdsText, url, expect, root } = params
  return [dest, srcDir, backupRoot, dir, cmdsText, url, expect, root].some((field) => field?.trim())
}

/** The folder of the service on the server, as the cards tell it. */
export function deriveDeployDir(
  { steps }: EditorForm,
  profile: ProjectProfile | undefined,
  stored: string | undefined,
): string {
  const first = (kind: DeployStep['kind']) => steps.find((step) => step.kind === kind && step.params)?.params
  const dest = (first('upload')?.dest ?? '').trim().replace(/\/+$/, '')
  const folder = profile?.artifactKind === 'file' ? dest.replace(/\/?[^/]*$/, '') || dest : dest
  const candidates = [first('update')?.dir, folder, first('backup')?.srcDir, first('restart')?.dir, stored]
  return candidates.map((candidate) => candidate?.trim()).find(Boolean) ?? ''
}

/** A whole number of at least `least`; `otherwise` for an empty field or zero. */
export function wholeNumber(text: string, otherwise: number, least: number, most = Number.MAX_SAFE_INTEGER): number {
  const value = Math.trunc(Number(text))
  return value ? Math.min(most, Math.max(least, value)) : otherwise
}

export function backupNoteOf(params: DeployStepParams): string {
  return params.note ?? composeBackupNote(params)
}

/** Equal for two forms that would be saved alike. */
export function formKey({ verifiedAt: _, ...form }: EditorForm): string {
  return JSON.stringify(form)
}

export function isCardFilled({ builds, steps }: EditorForm, key: string): boolean {
  const step = steps.find(({ id }) => id === key)
  if (step) return isStepFilled(step)
  return builds.some(({ id, dir, cmd }) => id === key && (dir + cmd).trim() !== '')
}

export function unverified(form: EditorForm): EditorForm {
  return form.verifiedAt === undefined ? form : { ...form, verifiedAt: undefined }
}
