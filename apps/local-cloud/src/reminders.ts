/*
 * Keeps the reminders of all users, sends them to the phones when they are due, and answers the
 * routes that list, add and delete them. One timer serves everybody: `wait` sets it for the
 * earliest due time, and `fireDue` sends, reschedules, saves and waits again. Whatever changes the
 * lists must call `wait` afterwards, or the timer keeps to the old earliest time.
 */
import { randomBytes } from 'node:crypto'
import { nextFireTime, parseCron } from './cron.ts'
import { type Ground, Refusal, recordOf, type Section } from './sections.ts'
import type { Reminder } from './state.ts'

/** Timers stand still while the computer sleeps: after a night the clock is looked at this soon. */
const MAX_WAIT_MS = 30_000

/** Reminders reach the phones of a user, also while the desktops are off. */
export function remindersSection({ file, phones, timeZoneOf }: Ground): Section {
  const all = file.state.reminders
  let timer: NodeJS.Timeout | undefined

  // The old time is dropped first, so a disabled reminder ends up with none and `wait` passes over
  // it.
  const withNext = (userId: string, reminder: Reminder): Reminder => {
    const { nextFireAt: _, ...rest } = reminder
    const next = rest.enabled ? nextFireTime(rest.cron, Date.now(), timeZoneOf(userId)) : undefined
    return next === undefined ? rest : { ...rest, nextFireAt: next }
  }

  const fireDue = () => {
    const now = Date.now()
    for (const [userId, reminders] of Object.entries(all)) {
      all[userId] = reminders.map((reminder) => {
        if (!reminder.enabled || !reminder.nextFireAt || reminder.nextFireAt > now) return reminder
        phones.send(userId, { type: 'reminder', id: reminder.id, prompt: reminder.prompt })
        // The next time counts from now, so several times missed in a sleep give one message. One
        // that doesn't recur is disabled here but stays in the list.
        return withNext(userId, { ...reminder, lastFiredAt: now, enabled: reminder.recurring })
      })
    }
    file.save()
    wait()
  }

  const wait = () => {
    clearTimeout(timer)
    // With no reminders `Math.min` gives Infinity as well, and no timer is set.
    const next = Math.min(...Object.values(all).flatMap((list) => list.map(({ nextFireAt }) => nextFireAt ?? Infinity)))
    if (next === Infinity) return
    // The clock decides, not the timer: with eleven hours to go, this looks every 30 seconds and
    // fires at the first look past `next`.
    const look = () => (Date.now() < next ? wait() : fireDue())
    timer = setTimeout(look, Math.min(Math.max(0, next - Date.now()), MAX_WAIT_MS))
  }

  // what fell due while the service was off is passed over
  for (const [userId, reminders] of Object.entries(all)) {
    all[userId] = reminders.map((reminder) => withNext(userId, reminder))
  }
  wait()

  return {
    users: {
      'GET /api/v1/scheduler/tasks': (user) => ({ json: all[user.id] ?? [] }),
      'POST /api/v1/scheduler/tasks': (user, { body }) => {
        const { cron, prompt, recurring } = recordOf(body)
        if (typeof cron !== 'string' || !parseCron(cron)) throw new Refusal(400, '时间规则无法读取')
        const reminder = withNext(user.id, {
          id: `rm_${randomBytes(6).toString('hex')}`,
          cron,
          prompt: String(prompt ?? ''),
          recurring: recurring !== false,
          enabled: true,
        })
        all[user.id] = [...(all[user.id] ?? []), reminder]
        file.save()
        wait()
        return { json: reminder }
      },
      'DELETE /api/v1/scheduler/tasks/:id': (user, { parameters }) => {
        all[user.id] = (all[user.id] ?? []).filter(({ id }) => id !== parameters.id)
        file.save()
        wait()
        return { json: { ok: true } }
      },
    },
    close: () => clearTimeout(timer),
  }
}
