import type { RunningApp } from './launch-app.ts'
import { waitFor } from './wait-for.ts'

/** Application and page look by themselves after a start: what is published from now on is found by hand. */
export async function firstUpdateChecks({ cloud }: RunningApp): Promise<void> {
  const checks = () => cloud.requests.filter(({ query }) => query.get('platform') === 'desktop')
  await waitFor(() => checks().length === 2, 'the checks of the start')
}
