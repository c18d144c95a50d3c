import { type DeployStep, type DeployTarget, isInside } from '@kelvaron/shared'
import { takesAway } from '@kelvaron/shared/command-line'

/** What a publish will do, for the question before it. */
interface PublishPlan {
  /** Of what comes from this computer. */
  readonly source: 'built' | 'as it is' | undefined
  /** The names of the cards that run, in their order. */
  readonly steps: readonly string[]
  /** What lies there is overwritten. */
  readonly uploadsTo: readonly string[]
  /** All of it is copied before. */
  readonly isCopied: boolean
  /** It leaves its place for that, and with it what the service has written there. */
  readonly isMoved: boolean
}

export function planPublish(target: DeployTarget, home: string): PublishPlan {
  const { source, localBuildCmd, localArtifactDir, uploadPath = '' } = target
  const isLocal = source === 'local'
  const steps = runningSteps(target)
  const uploads = steps.filter(({ kind }) => kind === 'upload')
  const hasBuild = isLocal && Boolean(localBuildCmd?.trim())
  // older configurations upload before all else
  const isFirst = isLocal && uploads.length === 0 && uploadPath.trim() !== '' && (hasBuild || localArtifactDir?.trim())
  const backups = steps.filter(({ kind }) => kind === 'backup')
  const placeOf = (upload: DeployStep) => (upload.uploadPath?.trim() || uploadPath).trim()
  return {
    source: hasBuild ? 'built' : uploads.length > 0 || isFirst ? 'as it is' : undefined,
    steps: stepNames(target),
    uploadsTo: [...new Set(isFirst ? [uploadPath.trim()] : uploads.map(placeOf))].filter(Boolean),
    isCopied:
      !isFirst &&
      uploads.every((upload) =>
        backups.some((step) => steps.indexOf(step) < steps.indexOf(upload) && holds(step, placeOf(upload), home)),
      ),
    isMoved: backups.some(({ commands }) => commands.some(takesAway)),
  }
}

/** Only the server knows whether `~/app` and `/srv/app` are one. */
export function comparesWithHome({ uploadPath = '', steps }: DeployTarget): boolean {
  const places = [uploadPath, ...steps.flatMap(({ uploadPath: place = '', params }) => [place, params?.srcDir ?? ''])]
  return ['~', '/'].every((begin) => places.some((place) => place.trim().startsWith(begin)))
}

const runningSteps = ({ source, steps }: DeployTarget) =>
  steps.filter(({ kind, commands }) => (kind === 'upload' ? source === 'local' : commands.length > 0))

/** The names of the cards that run, in their order. */
export const stepNames = (target: DeployTarget) => runningSteps(target).map(({ name }) => name)

/** A card of free commands doesn't say what it copies. */
function holds({ params }: DeployStep, place: string, home: string): boolean {
  return !params?.srcDir || isInside(place, params.srcDir, home)
}
