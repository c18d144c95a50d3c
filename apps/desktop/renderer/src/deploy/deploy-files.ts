import { type DeployServer, type DeployTarget, dayKeyOf } from '@kelvaron/shared'
import { askBridge, callBridge } from '../base/bridge.ts'
import { buildDeployExport, type DeployImportResult, importDeployBundle } from './deploy-bundle.ts'

/** Nothing when the user has chosen no file, or one that holds no configuration. */
export async function importTargetFile(servers: readonly DeployServer[]): Promise<DeployImportResult | undefined> {
  const { answer, failure } = await askBridge('deployImportFile')
  const error = answer ? answer.error : failure
  if (error) window.alert(`导入失败：${error}`)
  if (!answer?.ok) return undefined
  try {
    return importDeployBundle(answer.json, servers)
  } catch (fault) {
    window.alert(`导入失败：${fault instanceof Error ? fault.message : '文件格式不对'}`)
    return undefined
  }
}

/** Nothing when the user has changed their mind. */
export async function exportTargetFile(
  target: DeployTarget,
  server: DeployServer | undefined,
): Promise<{ path: string } | { error: string } | undefined> {
  const text = JSON.stringify(buildDeployExport(target, server), null, 2)
  const day = dayKeyOf(Date.now()).replaceAll('-', '')
  const answer = await callBridge('deployExportFile', text, `发布配置-${target.name}-${day}.json`)
  if (answer?.ok) return { path: answer.path ?? '' }
  return answer?.error ? { error: answer.error } : undefined
}
