import { listOf, openRecord, record, type TermPresetGroup, termPresetGroup, textOrEmpty } from '@kelvaron/shared'
import { type CloudAccess, CloudClient } from '../cloud/cloud-request.ts'

/** The first start waits for it, before there is a window; the next one asks again. */
const READ_TIMEOUT_MS = 1000

/** The cloud also kept groups without a name. */
const cloudPresets = record({ groups: listOf(openRecord({ ...termPresetGroup.entries, name: textOrEmpty })) })

/** Reads the presets that an earlier version kept in the cloud. Answers nothing on any failure; the next start asks again. */
export async function presetList(cloud: CloudAccess): Promise<readonly TermPresetGroup[] | undefined> {
  const answer = await new CloudClient(cloud).json('/api/v1/presets', cloudPresets, { timeoutMs: READ_TIMEOUT_MS })
  return answer?.groups
}
