import { anything, deployAnswerAction, maybe, otherwise, record, text, textOrEmpty } from '@kelvaron/shared'
import type { BridgeClient } from '../relay/bridge-client.ts'
import type { LocalDeployState } from './deploy-local-state.ts'
import type { DeployRuns } from './deploy-runs.ts'
import type { DeployRunContexts } from './remote/transport.ts'

const answer = record({
  qid: textOrEmpty,
  action: otherwise(deployAnswerAction, 'retry'),
  input: maybe(text),
})

/** What the paired phone may ask of the deployments. It follows a run by the events that every run sends there. */
export function answerPhone(
  relay: Pick<BridgeClient, 'onRequest'>,
  { state, runs, contexts }: { state: LocalDeployState; runs: DeployRuns; contexts: DeployRunContexts },
): void {
  relay.onRequest('deploy:state', anything, () => ({ ok: true, ...state.getLocalDeployState() }))
  relay.onRequest('deploy:status', anything, () => ({ ok: true, run: runs.getActiveDeployRun() ?? null }))
  relay.onRequest('deploy:run', record({ targetId: textOrEmpty }), ({ targetId }) => runs.launchDeployRunById(targetId))
  relay.onRequest('deploy:answer', answer, ({ qid, ...decision }) => ({ ok: contexts.deployAnswer(qid, decision) }))
  relay.onRequest('deploy:abort', anything, () => {
    contexts.deployAbort()
    return { ok: true }
  })
}
