import type { PhoneAppLatest, PhoneAppSaved } from '@kelvaron/shared'
import type { BridgeResult } from '../base/bridge.ts'

/** The newest phone app, or why there is none to show. */
export type PhoneAppInfo =
  (PhoneAppLatest & { readonly ok: true; readonly version: string }) | { readonly ok: false; readonly error: string }

export function readPhoneApp({ answer, failure }: BridgeResult<PhoneAppLatest>): PhoneAppInfo {
  if (!answer) return { ok: false, error: failure || '读取失败' }
  if (!answer.ok) return { ok: false, error: answer.error || '未知错误' }
  return { ...answer, ok: true, version: answer.version ?? '' }
}

export function versionLine(info: { readonly version: string; readonly fileSize?: number }): string {
  const size = info.fileSize ? ` · ${Math.round(info.fileSize / 1_048_576)} MB` : ''
  return `最新版 v${info.version}${size}`
}

/** What stands below the button once a download has ended. */
export function downloadMessage({ answer, failure }: BridgeResult<PhoneAppSaved>): string {
  if (answer?.canceled) return ''
  if (answer?.ok) return `已保存：${answer.path ?? ''}`
  const reason = answer?.error || failure || '未知错误'
  return reason.startsWith('下载失败') ? reason : `下载失败：${reason}`
}
