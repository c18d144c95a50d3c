import { type CloudAccess, CloudClient } from '../cloud/cloud-request.ts'

const READ_TIMEOUT_MS = 5000

/** Reads the presets that an earlier version kept in the cloud. Answers nothing on any failure; the next start asks again. */
export function presetList(cloud: CloudAccess): Promise<unknown> {
  return new CloudClient(cloud).json('/api/v1/presets', { timeoutMs: READ_TIMEOUT_MS })
}
