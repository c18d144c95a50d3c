import {
  amount,
  DEFAULT_AGENT_COMMAND,
  DEFAULT_IDLE_TIMEOUT_MS,
  dayKeyOf,
  filledText,
  listOf,
  maybe,
  oneOf,
  otherwise,
  record,
  taskContentPart,
  taskImageRef,
  text,
  textOrEmpty,
} from '@kelvaron/shared'

import { readPageJson, writePageJson, writePageValue } from '../base/page-storage.ts'
import { hasContent, newBlockId } from './block-content.ts'
import type { PlanForm } from './plan-form.ts'

const KEY = 'kelvaron-plan-draft:'
const LIFE_MS = 7 * 24 * 60 * 60_000

const taskBlock = record({
  id: otherwise(filledText, newBlockId),
  content: textOrEmpty,
  images: otherwise(listOf(taskImageRef), []),
  parts: maybe(listOf(taskContentPart)),
})

const planEditorDraft = record({
  name: textOrEmpty,
  triggerKind: otherwise(oneOf('once', 'daily', 'weekly'), 'once'),
  time: otherwise(filledText, '00:30'),
  date: otherwise(filledText, () => dayKeyOf(Date.now())),
  cliCmd: otherwise(text, DEFAULT_AGENT_COMMAND),
  cwd: textOrEmpty,
  srcMode: otherwise(oneOf('presets', 'custom'), 'custom'),
  pickedPreset: textOrEmpty,
  idleMs: otherwise(amount, DEFAULT_IDLE_TIMEOUT_MS),
  tasks: otherwise(listOf(taskBlock), []),
  savedAt: maybe(amount),
})

/** All new plans share one draft. */
export function draftKeyOf(planId: string | undefined): string {
  return KEY + (planId ?? 'new')
}

/** What was left unsaved in the last days. */
export function readPlanDraft(key: string): PlanForm | undefined {
  const draft = readPageJson(key, planEditorDraft)
  if (!draft) return undefined
  const { savedAt, ...form } = draft
  if (savedAt === undefined || Date.now() - savedAt > LIFE_MS) {
    writePageValue(key, null)
    return undefined
  }
  return form.tasks.length > 0 ? form : undefined
}

/** Without anything written, there is nothing to keep. */
export function writePlanDraft(key: string, form: PlanForm, isChanged: boolean): void {
  const isEmpty = !form.name.trim() && !form.cwd.trim() && !form.tasks.some(hasContent)
  if (isChanged && !isEmpty) writePageJson(key, { ...form, savedAt: Date.now() })
  else writePageValue(key, null)
}
