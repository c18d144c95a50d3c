import { cutText, type ScheduleDraft, type ScheduledPlan } from '@kelvaron/shared'
import { askBridge, callBridge } from '../base/bridge.ts'
import { PageState } from '../base/page-state.ts'
import { writePageValue } from '../base/page-storage.ts'
import { hasContent } from './block-content.ts'
import { draftKeyOf, readPlanDraft, writePlanDraft } from './plan-draft.ts'
import {
  choiceOfPlan,
  formKey,
  formOfPlan,
  missingItems,
  newPlanForm,
  type PlanForm,
  type PresetChoice,
  planInputOf,
  presetChoices,
  runsAgain,
  withChoice,
} from './plan-form.ts'

const AUTOSAVE_MS = 500
const NAME_LENGTH = 60

interface PlanEditingState {
  readonly form: PlanForm
  readonly choices: readonly PresetChoice[]
  /** What was left unsaved last time stands here again. */
  readonly isRestored: boolean
  readonly isSaving: boolean
  readonly isNaming: boolean
  readonly error: string
}

/** One plan from the first word until it is saved. What isn't saved stays as a draft. */
export class PlanEditing extends PageState<PlanEditingState> {
  readonly #plan: ScheduledPlan | undefined
  readonly #isPrefilled: boolean
  readonly #draftKey: string
  /** The form as it was before the user changed anything. */
  #clean: PlanForm
  /** A prefilled plan leaves the draft of another new one alone until the user writes in it. */
  #ownsDraft: boolean
  #autosave: ReturnType<typeof setTimeout> | undefined
  #files: Promise<unknown> = Promise.resolve()

  constructor(plan: ScheduledPlan | undefined, prefill: ScheduleDraft | undefined) {
    const draftKey = draftKeyOf(plan?.id)
    const clean = plan ? formOfPlan(plan, Date.now()) : newPlanForm(prefill, Date.now())
    const draft = prefill ? undefined : readPlanDraft(draftKey)
    super({
      form: draft ?? clean,
      choices: [],
      isRestored: draft !== undefined,
      isSaving: false,
      isNaming: false,
      error: '',
    })
    this.#plan = plan
    this.#isPrefilled = prefill !== undefined
    this.#ownsDraft = !prefill
    this.#draftKey = draftKey
    this.#clean = clean
  }

  /** Whoever leaves in any other way than by `keepDraft` loses nothing either. */
  dispose(): void {
    if (this.#autosave) this.keepDraft()
  }

  isChanged(): boolean {
    return formKey(this.state().form) !== formKey(this.#clean)
  }

  /** Leaving asks first where more than a name would be left behind. */
  hasUnsavedWork(): boolean {
    return this.isChanged() && (this.#plan !== undefined || this.state().form.tasks.some(hasContent))
  }

  change(change: Partial<PlanForm> | ((form: PlanForm) => PlanForm)): void {
    const { form } = this.state()
    this.set({ form: typeof change === 'function' ? change(form) : { ...form, ...change } })
    clearTimeout(this.#autosave)
    this.#autosave = setTimeout(() => this.keepDraft(), AUTOSAVE_MS)
  }

  /** Saving waits for pasted files that are still on their way into the text. */
  awaitFiles(saved: Promise<void>): void {
    this.#files = Promise.all([this.#files, saved])
  }

  dropRestoredHint(): void {
    this.set({ isRestored: false })
  }

  keepDraft(): void {
    clearTimeout(this.#autosave)
    this.#autosave = undefined
    const isChanged = this.isChanged()
    if (!isChanged && !this.#ownsDraft) return
    this.#ownsDraft = true
    writePlanDraft(this.#draftKey, this.state().form, isChanged)
  }

  /** Picks the saved terminal that fits, which is no change of the user's. */
  async loadChoices(): Promise<void> {
    const answer = await callBridge('presetList')
    const choices = presetChoices(answer?.groups ?? [])
    this.set({ choices })
    if (this.state().isRestored) return
    const plan = this.#plan
    const choice = plan ? choiceOfPlan(choices, plan) : this.#isPrefilled ? undefined : choices[0]
    if (!choice) return
    const pick = (form: PlanForm): PlanForm =>
      plan ? { ...form, srcMode: 'presets', pickedPreset: choice.id } : withChoice(form, choice)
    this.#clean = pick(this.#clean)
    this.set({ form: pick(this.state().form) })
  }

  async suggestName(): Promise<void> {
    const texts = this.state()
      .form.tasks.map(({ content }) => content.trim())
      .filter(Boolean)
    if (texts.length === 0 || this.state().isNaming) return
    this.set({ isNaming: true })
    const { answer, failure } = await askBridge('planSuggestName', texts)
    this.set({ isNaming: false })
    if (answer?.ok && answer.name) this.change({ name: cutText(answer.name, NAME_LENGTH) })
    else this.set({ error: answer?.error || failure || '生成名称失败' })
  }

  /** Answers the stored plan, or nothing when it could not be saved. */
  async save(): Promise<ScheduledPlan | undefined> {
    if (this.state().isSaving) return undefined
    this.set({ isSaving: true, error: '' })
    await this.#files
    const { form } = this.state()
    const missing = missingHint(form)
    const { answer, failure } = missing ? { answer: undefined, failure: missing } : await this.#send(form)
    if (!answer?.plan) {
      this.set({ isSaving: false, error: answer?.error || failure || '保存失败' })
      return undefined
    }
    clearTimeout(this.#autosave)
    this.#autosave = undefined
    if (this.#ownsDraft) writePageValue(this.#draftKey, null)
    this.#clean = form
    this.set({ isSaving: false })
    return answer.plan
  }

  async #send(form: PlanForm) {
    const plan = this.#plan
    const input = planInputOf(form, plan)
    if (!plan) return askBridge('planCreate', input)
    const enabled = runsAgain(form, plan, Date.now()) && { enabled: true }
    const updated = await askBridge('planUpdate', plan.id, { ...input, ...enabled })
    // deleted meanwhile, perhaps on the phone: what was written here is still wanted
    const isGone = updated.answer?.plan === null && !updated.answer.error
    return isGone ? askBridge('planCreate', input) : updated
  }
}

/** Empty when nothing is missing. */
export function missingHint(form: PlanForm): string {
  const missing = missingItems(form)
  return missing.length > 0 ? `请先补全：${missing.join('、')}` : ''
}
