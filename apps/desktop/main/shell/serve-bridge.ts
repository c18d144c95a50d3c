import {
  type BridgeHandlers,
  type BridgeMethod,
  bridgeTable,
  type MessageMethod,
  type RequestMethod,
} from '@kelvaron/shared'
import type { Host, HostWindow } from '../host/host.ts'

export type Handlers = BridgeHandlers<HostWindow>
export type HandledMethod = RequestMethod | MessageMethod

/** Each room brings its handlers as one record. */
export type HandlerGroups = Readonly<Record<string, Partial<Handlers>>>

/** Methods whose feature doesn't exist yet. A page that calls one gets no answer. */
const FEATURES_TO_COME = {
  updates: [
    'updateCheck',
    'updatePending',
    'updateDownload',
    'updateInstall',
    'updateList',
    'updatePatch',
    'updateDelete',
    'updatePickFile',
    'updateUpload',
  ],
  plans: [
    'planList',
    'planCreate',
    'planUpdate',
    'planDelete',
    'planToggle',
    'planRunNow',
    'planSuggestName',
    'planCloudList',
    'planCloudDelete',
    'planCloudUpdate',
    'projectSessions',
  ],
  providerManagement: [
    'cliProviderScanCcSwitch',
    'cliProviderImportCcSwitch',
    'cliProviderScanLocal',
    'cliProviderTest',
    'cliProviderModels',
    'cliProviderBalance',
    'cliProviderRuntimes',
    'cliProviderOpenNodeDownload',
    'cliProviderExportProviders',
    'cliProviderImportProviders',
  ],
  reports: [
    'reportGenerateNow',
    'reportFetchConfig',
    'reportResolveSecLabel',
    'reportOpenLink',
    'reportSessionLive',
    'reportSessionDoc',
    'reportOpenDay',
    'reportList',
    'reportDays',
    'reportDeleteDays',
    'reportDeleteProject',
    'reportRecords',
    'reportRoundCountsByDay',
  ],
  deployment: [
    'deployLocalStatePut',
    'deployStateGet',
    'deployStateGetLegacy',
    'deployStatePut',
    'deployExecute',
    'deployAnswer',
    'deployAbort',
    'deployRollback',
    'deployRestart',
    'deployProjectProfile',
    'deployReviewPlan',
    'deploySuggestRestart',
    'deploySshListDir',
    'deploySshMkdir',
    'deployExportFile',
    'deployImportFile',
    'deployActiveGet',
  ],
} as const satisfies Readonly<Record<string, readonly HandledMethod[]>>

/** Every request and message must have exactly one handler or one feature to come; what breaks that is listed. */
function findHandlerFaults(groups: HandlerGroups): string[] {
  const owners = new Map<string, string[]>()
  const claim = (method: string, owner: string) => owners.set(method, [...(owners.get(method) ?? []), owner])
  for (const [group, handlers] of Object.entries(groups)) {
    for (const method of Object.keys(handlers)) claim(method, group)
  }
  for (const [feature, methods] of Object.entries(FEATURES_TO_COME)) {
    for (const method of methods) claim(method, `to come: ${feature}`)
  }
  const faults: string[] = []
  for (const method of Object.keys(bridgeTable) as BridgeMethod[]) {
    const claimed = owners.get(method) ?? []
    const expected = bridgeTable[method].kind === 'event' ? 0 : 1
    if (claimed.length !== expected) faults.push(`${method}: ${claimed.join(', ') || 'no handler'}`)
  }
  return faults
}

/** Connects the pages. A fault is a mistake in the wiring, so it ends the start. */
export function serveBridge(host: Host, groups: HandlerGroups): void {
  const faults = findHandlerFaults(groups)
  if (faults.length > 0) throw new Error(`page bridge wired wrongly: ${faults.join('; ')}`)
  const handlers = new Map<string, (...args: unknown[]) => unknown>()
  for (const group of Object.values(groups)) {
    for (const [method, handler] of Object.entries(group))
      handlers.set(method, handler as (...args: unknown[]) => unknown)
  }
  host.setBridge((method, args, from) => {
    const handler = handlers.get(method)
    if (!handler) throw new Error(`${method} is not available`)
    return handler(...args, from)
  })
}
