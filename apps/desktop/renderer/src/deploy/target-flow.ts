import { type DeployStep, type DropPlace, moveBeside } from '@kelvaron/shared'
import { type BuildCard, type EditorForm, unverified } from './target-editor-state.ts'

/** One card: a build on this computer, or a step on the server. */
export type FlowItem =
  | { readonly id: string; readonly build: BuildCard; readonly step?: undefined }
  | { readonly id: string; readonly step: DeployStep; readonly build?: undefined }

const RESTART_KINDS = new Set<DeployStep['kind']>(['restart', 'health', 'custom'])

export function isShownOnRestart({ kind }: DeployStep): boolean {
  return RESTART_KINDS.has(kind)
}

/** The cards of the chosen tab. Steps stand in the order in which they run. */
export function flowItems({ source, builds, steps, flowOrder }: EditorForm): FlowItem[] {
  const shownSteps = source === 'local' ? steps : steps.filter(isShownOnRestart)
  const items: FlowItem[] = [
    ...(source === 'local' ? builds.map((build) => ({ id: build.id, build })) : []),
    ...shownSteps.map((step) => ({ id: step.id, step })),
  ]
  const byId = new Map(items.map((item) => [item.id, item]))
  const named = flowOrder.map((key) => byId.get(key) ?? (key.startsWith('build') ? byId.get('build') : undefined))
  const ordered = new Set([...named.filter((item) => item !== undefined), ...items])
  const stepsInOrder = items.filter(({ step }) => step).values()
  return [...ordered].map((item) => (item.step ? (stepsInOrder.next().value ?? item) : item))
}

/** Without a place the card goes to the end. Steps that the tab hides stay where they are. */
export function moveCard(form: EditorForm, id: string, drop: DropPlace | undefined): EditorForm {
  const items = flowItems(form)
  const last = items.findLast((item) => item.id !== id)
  const place = drop ?? (last && ({ referenceId: last.id, place: 'after' } as const))
  const moved = place ? moveBeside(items, id, place) : items
  if (moved === items || moved.every((item, at) => item === items[at])) return form
  const shown = new Set(items.map((item) => item.id))
  const steps = moved.flatMap(({ step }) => step ?? []).values()
  return unverified({
    ...form,
    flowOrder: moved.map((item) => item.id),
    steps: form.steps.map((step) => (shown.has(step.id) ? (steps.next().value ?? step) : step)),
  })
}
