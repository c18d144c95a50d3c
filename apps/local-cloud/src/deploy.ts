/*
 * Keeps one book for each pair of user and device in the state file: the runs that were reported,
 * and the servers and targets. Handlers change the books in place and then save. Runs and state
 * are written by different routes, so each write carries the other's part over.
 */
import { type Ground, recordOf, type Section } from './sections.ts'

/** Of each device. */
const KEPT_RUNS = 50

/** What the desktops deployed, and a copy of what they would deploy. */
export function deploySection({ file }: Ground): Section {
  const books = file.state.deployment
  const keyOf = (user: { id: string }, query: URLSearchParams) => JSON.stringify([user.id, query.get('deviceId') ?? ''])
  return {
    users: {
      'POST /api/v1/deploy/runs': (user, { body, query }) => {
        const run = recordOf(body) as { id: unknown }
        const key = keyOf(user, query)
        // A run reported again under its id replaces the earlier record and moves to the front;
        // the oldest beyond the limit fall off.
        const others = (books[key]?.runs ?? []).filter(({ id }) => id !== run.id)
        books[key] = { ...books[key], runs: [run, ...others].slice(0, KEPT_RUNS) }
        file.save()
        return { json: { ok: true } }
      },
      'GET /api/v1/deploy/state': (user, { query }) => {
        const { servers = [], targets = [] } = books[keyOf(user, query)] ?? {}
        return { json: { servers, targets } }
      },
      'PUT /api/v1/deploy/state': (user, { body, query }) => {
        const { servers, targets } = recordOf(body)
        const key = keyOf(user, query)
        books[key] = { runs: books[key]?.runs ?? [], servers, targets }
        file.save()
        return { json: { ok: true } }
      },
    },
  }
}
