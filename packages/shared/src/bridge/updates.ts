import { filledText, maybe } from '../readers.ts'
import {
  type AppVersionRecord,
  appPlatform,
  appVersionRecord,
  type UpdateCheckResult,
  versionPatch,
  versionUpload,
} from '../updates.ts'
import { event, type Outcome, request } from './rows.ts'

const versionId = filledText

/** New versions of Pelora: finding, fetching and installing them, and publishing them. */
export const updateRows = {
  updateCheck: request<UpdateCheckResult>()(),
  /** What was found lately by itself. */
  updatePending: request<UpdateCheckResult | null>()(),
  updateDownload: request<Outcome & { readonly path?: string }>()(appVersionRecord),
  /** Takes only the file that the last download answered. `isGone`: it has to be downloaded again. */
  updateInstall: request<Outcome & { readonly isGone?: boolean }>()(filledText),
  updateList: request<readonly AppVersionRecord[] | null>()(maybe(appPlatform)),
  updatePatch: request<AppVersionRecord | null>()(versionId, versionPatch),
  updateDelete: request<Outcome>()(versionId),
  updatePickFile: request<{ path: string; name: string; size: number } | null>()(appPlatform),
  updateUpload: request<Outcome & { readonly version?: AppVersionRecord }>()(versionUpload),
  onUpdateAvailable: event<UpdateCheckResult>(),
  onUpdateProgress: event<{ phase: 'upload' | 'download'; pct: number }>(),
}
