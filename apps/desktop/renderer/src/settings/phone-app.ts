import type { LooseRecord } from '@kelvaron/shared'
import type { BridgeResult } from '../base/bridge.ts'

/** The newest phone app, as far as the cloud told. */
export type PhoneAppInfo =
  | {
      readonly ok: true
      readonly version: string
      readonly fileName?: string
      readonly fileSize?: number
      readonly url?: string
      /** A PNG data URL. */
      readonly qr?: string
    }
  | { readonly ok: false; readonly error: string }

const text = (value: unknown) => (typeof value === 'string' && value ? value : undefined)

export function readPhoneApp({ answer, failure }: BridgeResult<LooseRecord>): PhoneAppInfo {
  if (!answer) return { ok: false, error: failure || '读取失败' }
  if (answer.ok !== true) return { ok: false, error: text(answer.error) ?? '未知错误' }
  const size = answer.fileSize
  return {
    ok: true,
    version: text(answer.version) ?? '',
    fileName: text(answer.fileName),
    fileSize: typeof size === 'number' && size > 0 ? size : undefined,
    url: text(answer.url),
    qr: text(answer.qr)?.startsWith('data:image/') ? text(answer.qr) : undefined,
  }
}

export function versionLine(info: { readonly version: string; readonly fileSize?: number }): string {
  const size = info.fileSize ? ` · ${Math.round(info.fileSize / 1_048_576)} MB` : ''
  return `最新版 v${info.version}${size}`
}

/** What stands below the button once a download has ended. */
export function downloadMessage({ answer, failure }: BridgeResult<LooseRecord>): string {
  if (answer?.canceled) return ''
  if (answer?.ok === true) return `已保存：${text(answer.path) ?? ''}`
  return `下载失败：${text(answer?.error) ?? (failure || '未知错误')}`
}
