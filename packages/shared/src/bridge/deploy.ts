import {
  type DeployProgressEvent,
  type DeployRunEnd,
  type DeployState,
  deployAnswerAction,
  deployServer,
  deployState,
  deployTarget,
  type PlanReviewItem,
  type ProjectProfile,
  type RemoteDirListing,
} from '../deploy.ts'
import { amount, flag, listOf, maybe, openRecord, otherwise, record, text, textOrEmpty } from '../readers.ts'
import { event, type Outcome, request } from './rows.ts'

export interface DeployActivity {
  readonly count: number
  /** The first run has just begun. */
  readonly changed: boolean
}

interface FileAnswer extends Outcome {
  readonly canceled?: boolean
}

/** A server that is only being filled in has no id yet. */
const login = openRecord({ ...deployServer.entries, id: textOrEmpty })
const run = { target: deployTarget, server: deployServer }

/** Publishing projects to servers. A request that starts a run is answered when the run has ended. */
export const deployRows = {
  /** As they were put last. What a page stores is on disk only some time later, and a crash may come before that. */
  deployLocalStateGet: request<DeployState>()(),
  deployLocalStatePut: request<Outcome>()(deployState),
  deployStateGet: request<DeployState | null>()(),
  deployStateGetLegacy: request<DeployState | null>()(),
  deployStatePut: request<Outcome>()(deployState),
  deployExecute: request<DeployRunEnd>()(record(run)),
  deployRollback: request<DeployRunEnd>()(
    record({
      ...run,
      version: record({
        id: text,
        key: maybe(text),
        restores: listOf(text),
        files: maybe(listOf(amount)),
        left: maybe(text),
        known: maybe(listOf(text)),
      }),
    }),
  ),
  deployRestart: request<DeployRunEnd>()(record(run)),
  /** The question's id, the decision, and a corrected command or path. */
  deployAnswer: request<Outcome>()(text, deployAnswerAction, maybe(text)),
  /** Without a target's id every run ends. */
  deployAbort: request<Outcome>()(maybe(text)),
  deployProjectProfile: request<ProjectProfile>()(text),
  /** `why` there are no items, where a model's service has said so. */
  deployReviewPlan: request<{ items: readonly PlanReviewItem[]; why?: string } | null>()(
    record({
      plan: textOrEmpty,
      projectDir: maybe(text),
      buildCmd: maybe(text),
      server: maybe(login),
      dir: maybe(text),
      trusted: otherwise(flag, false),
    }),
  ),
  deploySuggestRestart: request<Outcome & { readonly commands?: readonly string[]; readonly reason?: string }>()(
    record({ server: login, dir: textOrEmpty }),
  ),
  deploySshListDir: request<RemoteDirListing>()(record({ server: login, path: maybe(text) })),
  deploySshMkdir: request<Outcome>()(record({ server: login, path: maybe(text), name: textOrEmpty })),
  /** The text to write, and a name for its file. */
  deployExportFile: request<FileAnswer & { readonly path?: string }>()(text, maybe(text)),
  deployImportFile: request<FileAnswer & { readonly json?: unknown }>()(),
  /** What runs have told so far, for a page that comes late. Of those that have ended, it gets what it doesn't know yet. */
  deployRunningGet: request<readonly DeployProgressEvent[]>()(otherwise(listOf(text), [])),
  onDeployProgress: event<DeployProgressEvent>(),
  deployActiveGet: request<DeployActivity>()(),
  onDeployActive: event<DeployActivity>(),
}
