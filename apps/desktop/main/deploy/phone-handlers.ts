import type { PhoneHandlers } from '@kelvaron/shared'
import type { LocalDeployState } from './deploy-local-state.ts'
import type { DeployRuns } from './deploy-runs.ts'

/** The phone follows a run by the events that every run sends there. */
export function phoneDeployHandlers({
  state,
  runs,
}: {
  state: LocalDeployState
  runs: DeployRuns
}): PhoneHandlers<'deploy'> {
  return {
    'deploy:state': () => ({ ok: true, ...state.getLocalDeployState() }),
    'deploy:status': () => {
      // asked by a phone that comes later, which has heard no question from before; the answer goes first
      setImmediate(() => runs.tellPhoneAgain())
      return { ok: true, run: runs.getActiveDeployRun() ?? null }
    },
    'deploy:run': ({ targetId }) => runs.launchDeployRunById(targetId),
    'deploy:answer': ({ qid, ...decision }) => ({ ok: runs.deployAnswer(qid, decision) }),
    'deploy:abort': () => {
      runs.stop()
      return { ok: true }
    },
  }
}
