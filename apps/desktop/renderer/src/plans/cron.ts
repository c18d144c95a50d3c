import { type CloudReminder, twoDigits } from '@kelvaron/shared'

type ReminderRepeat = 'daily' | 'workdays' | 'weekly' | 'once'

/** A cron of five fields as people set it. */
export interface CronForm {
  /** `raw`: none of the forms that can be picked. */
  readonly kind: ReminderRepeat | 'raw'
  /** `HH:MM`. */
  readonly time: string
  /** Weekly: from 0, Sunday, to 6. */
  readonly days: readonly number[]
  /** Once: `yyyy-MM-dd`. */
  readonly date: string
}

/** From 0, Sunday. */
export const WEEKDAY_NAMES = ['日', '一', '二', '三', '四', '五', '六'] as const

const RAW: CronForm = { kind: 'raw', time: '', days: [], date: '' }
const NUMBER = /^\d{1,2}$/

/** Days and hours that don't exist make it `raw`. A cron names no year: the current one is meant. */
export function parseCron(text: string): CronForm {
  const fields = text.trim().split(/\s+/)
  const [minute = '', hour = '', day = '', month = '', weekday = ''] = fields
  const isTime = NUMBER.test(minute) && NUMBER.test(hour) && Number(minute) <= 59 && Number(hour) <= 23
  if (fields.length !== 5 || !isTime) return RAW
  const form = { ...RAW, time: `${twoDigits(Number(hour))}:${twoDigits(Number(minute))}` }
  if (day === '*' && month === '*') {
    if (weekday === '*') return { ...form, kind: 'daily' }
    if (weekday === '1-5') return { ...form, kind: 'workdays' }
    if (!/^[0-6](,[0-6])*$/.test(weekday)) return RAW
    return { ...form, kind: 'weekly', days: weekday.split(',').map(Number).sort() }
  }
  const isDate = NUMBER.test(day) && NUMBER.test(month) && weekday === '*'
  const exists = Number(day) >= 1 && Number(day) <= 31 && Number(month) >= 1 && Number(month) <= 12
  if (!isDate || !exists) return RAW
  return {
    ...form,
    kind: 'once',
    date: `${new Date().getFullYear()}-${twoDigits(Number(month))}-${twoDigits(Number(day))}`,
  }
}

/** `rawText` is the answer where the form says nothing. */
export function composeCron({ kind, time, days, date }: CronForm, rawText: string): string {
  const [hour, minute] = time.split(':').map((part) => Number(part) || 0)
  const clock = `${minute ?? 0} ${hour ?? 0}`
  if (kind === 'daily') return `${clock} * * *`
  if (kind === 'workdays') return `${clock} * * 1-5`
  if (kind === 'weekly') return `${clock} * * ${days.join(',') || '1'}`
  if (kind === 'raw') return rawText.trim()
  const [year, month, day] = date.split('-').map(Number)
  return year && month && day ? `${clock} ${day} ${month} *` : rawText
}

export function describeCron(text: string): string {
  const { kind, time, days, date } = parseCron(text)
  if (kind === 'daily') return `每天 ${time}`
  if (kind === 'workdays') return `工作日 ${time}`
  if (kind === 'weekly') return `每周 ${days.map((day) => WEEKDAY_NAMES[day]).join('/')} ${time}`
  return kind === 'once' ? `${date} ${time}（单次）` : `cron: ${text}`
}

export function isRecurring({ recurring, cron }: Pick<CloudReminder, 'recurring' | 'cron'>): boolean {
  return recurring ?? parseCron(cron).kind !== 'once'
}

export function isCron(text: string): boolean {
  return text.trim().split(/\s+/).length === 5
}
