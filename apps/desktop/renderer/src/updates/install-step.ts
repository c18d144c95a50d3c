import type { AnswerOf } from '@kelvaron/shared'
import type { BridgeResult } from '../base/bridge.ts'

interface Installer {
  readonly path: string
  readonly version: string
}

/** How far the offered version has come. */
export type InstallStep =
  | { readonly phase: 'prompt'; readonly error: string }
  | { readonly phase: 'downloading'; readonly pct: number }
  | { readonly phase: 'downloaded'; readonly installer: Installer; readonly error: string }
  | { readonly phase: 'installing'; readonly installer: Installer }

export const FIRST_STEP: InstallStep = { phase: 'prompt', error: '' }

/** Another version may be on offer by now than the one that was downloaded: an older installer is never started. */
export function stepFor(step: InstallStep, offered: string): InstallStep {
  return step.phase === 'downloaded' && step.installer.version !== offered ? FIRST_STEP : step
}

export function afterDownload(
  version: string,
  { answer, failure }: BridgeResult<AnswerOf<'updateDownload'>>,
): InstallStep {
  return answer?.ok && answer.path
    ? { phase: 'downloaded', installer: { path: answer.path, version }, error: '' }
    : { phase: 'prompt', error: answer?.error || failure || '下载失败' }
}

export function afterInstall(
  installer: Installer,
  { answer, failure }: BridgeResult<AnswerOf<'updateInstall'>>,
): InstallStep {
  // until Pelora ends
  if (answer?.ok) return { phase: 'installing', installer }
  const error = answer?.error || failure || '启动安装器失败'
  return answer?.isGone ? { phase: 'prompt', error } : { phase: 'downloaded', installer, error }
}
