import type { ProviderListAnswer } from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'

/** The main process reads the agents' files for each answer, so pages share one for this long. */
const FRESH_MS = 15_000

let cached: { readonly at: number; readonly data: ProviderListAnswer } | undefined

/** The last answer, however old. */
export function lastProviderList(): ProviderListAnswer | undefined {
  return cached?.data
}

export async function getProviderListCached(force = false): Promise<ProviderListAnswer | undefined> {
  if (cached && !force && Date.now() - cached.at < FRESH_MS) return cached.data
  const data = await callBridge('cliProviderList')
  if (data) cached = { at: Date.now(), data }
  return data
}
