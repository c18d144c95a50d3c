import { copiedPath, type DeployStep, type DeployTarget, type ProjectProfile } from '@kelvaron/shared'
import { withOwnBackups } from './backup-card.ts'
import { stepParamsToCommands } from './deploy-model.ts'
import { type BuildCard, boundBuild, deriveDeployDir, type EditorForm, uploadDest } from './target-editor-state.ts'
import { flowItems } from './target-flow.ts'

interface SavedWith {
  readonly edited: DeployTarget | undefined
  readonly serverId: string
  readonly profile: ProjectProfile | undefined
  readonly isDraft: boolean
}

export function savedTarget(form: EditorForm, { edited, serverId, profile, isDraft }: SavedWith): DeployTarget {
  const build = boundBuild(form)
  const filled = <Key extends string>(key: Key, value: string | undefined) =>
    (value?.trim() ? { [key]: value.trim() } : {}) as { [Name in Key]?: string }
  return {
    id: edited?.id ?? `t-${Date.now()}`,
    name: form.name.trim(),
    serverId,
    source: form.source,
    ...filled('group', form.group),
    ...(edited?.gitPullCmd !== undefined && { gitPullCmd: edited.gitPullCmd }),
    ...(edited?.gitBuildCmd !== undefined && { gitBuildCmd: edited.gitBuildCmd }),
    flowOrder: storedFlowOrder(form, build),
    ...filled('localBuildCmd', build?.cmd),
    ...filled('localArtifactDir', copiedPath(build?.dir ?? '')),
    ...filled('artifactPath', build?.artifact),
    ...(build && { uploadBind: 'build' }),
    remoteDir: deriveDeployDir(form, profile, edited?.remoteDir),
    steps: withOwnBackups(form.steps, form.name).map(savedStep),
    ...filled('uploadPath', uploadDest(form)),
    // clean-up is a card's business
    keepVersions: 0,
    keepDays: 0,
    trusted: false,
    ...filled('backupRoot', form.steps.find(({ kind, params }) => kind === 'backup' && params)?.params?.backupRoot),
    ...(form.verifiedAt !== undefined && { verifiedAt: form.verifiedAt }),
    ...(isDraft && { draft: true }),
    updatedAt: edited?.updatedAt ?? 0,
  }
}

/**
 * A run may correct commands while the configuration is open in the editor. They stay corrected where the user has not
 * changed them there.
 */
export function keepCorrections(
  saved: DeployTarget,
  opened: DeployTarget | undefined,
  stored: DeployTarget | undefined,
): DeployTarget {
  if (!opened || !stored || stored === opened) return saved
  const isSame = (one: DeployStep, other: DeployStep) => one.commands.join('\n') === other.commands.join('\n')
  const steps = saved.steps.map((step) => {
    const before = opened.steps.find(({ id }) => id === step.id)
    const corrected = stored.steps.find(({ id }) => id === step.id)
    if (!before || !corrected || isSame(before, corrected) || !isSame(before, step)) return step
    const { commands, notes, params: { dir, cmdsText } = {} } = corrected
    const fields = { ...(dir !== undefined && { dir }), ...(cmdsText !== undefined && { cmdsText }) }
    return { ...step, commands, notes, ...(step.params && { params: { ...step.params, ...fields } }) }
  })
  const { localBuildCmd, artifactPath } = stored
  return {
    ...saved,
    steps,
    ...(localBuildCmd && saved.localBuildCmd === opened.localBuildCmd && { localBuildCmd }),
    ...(artifactPath && saved.artifactPath === opened.artifactPath && { artifactPath }),
  }
}

function savedStep({ uploadPath: _path, waitSec: _wait, ...step }: DeployStep): DeployStep {
  const { commands, notes, uploadPath } = stepParamsToCommands(step)
  const waitSec = step.kind === 'restart' ? step.params?.waitSec : undefined
  return { ...step, commands, notes, ...(uploadPath && { uploadPath }), ...(waitSec !== undefined && { waitSec }) }
}

/** Only the build that is uploaded is kept, always under the same key. */
function storedFlowOrder(form: EditorForm, build: BuildCard | undefined): string[] {
  const builds = form.source === 'local' && build ? [build] : []
  return flowItems({ ...form, source: 'local', builds }).map((item) => (item.build ? 'build' : item.id))
}
