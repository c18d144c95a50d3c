import { readFile } from 'node:fs/promises'
import type { CliKind, ProviderExportResult, ProviderImportResult } from '@kelvaron/shared'
import type { HostDialogs, HostWindow } from '../host/host.ts'
import { isAlive } from '../host/window-common.ts'
import { atomicWrite, OWNER_ONLY } from '../kit/atomic-write.ts'
import { faultText } from '../kit/fault-text.ts'
import type { CliProviderStore } from './cli-provider-store.ts'
import { importRefusal, providersExport, providersImport } from './provider-export.ts'

export type FileDialogs = Pick<HostDialogs, 'openFile' | 'saveFile'>

const FILTERS = [{ name: 'JSON', extensions: ['json'] }]
const NO_WINDOW = '没有可用窗口'

/** Lets the user choose where the entries go. */
export async function exportToFile(
  store: CliProviderStore,
  dialogs: FileDialogs,
  clis: readonly CliKind[],
  from: HostWindow,
): Promise<ProviderExportResult> {
  const refuse = (error: string) => ({ ok: false, canceled: false, error })
  if (clis.length === 0) return refuse('至少选择一个 CLI')
  if (!isAlive(from)) return refuse(NO_WINDOW)
  try {
    const defaultPath = `kelvaron-providers-${clis.join('-')}.json`
    const filePath = await dialogs.saveFile(from, { title: '导出模型配置', defaultPath, filters: FILTERS })
    if (filePath === '') return { ok: false, canceled: true }
    const { file, count, unreadableKeys } = providersExport(store, clis)
    atomicWrite(filePath, file, OWNER_ONLY)
    return { ok: true, canceled: false, filePath, count, unreadableKeys }
  } catch (error) {
    return refuse(`写入失败：${faultText(error)}`)
  }
}

export async function importFromFile(
  store: CliProviderStore,
  dialogs: FileDialogs,
  from: HostWindow,
): Promise<ProviderImportResult> {
  if (!isAlive(from)) return importRefusal(NO_WINDOW)
  try {
    const path = await dialogs.openFile(from, { title: '导入模型配置', filters: FILTERS })
    return path === '' ? importRefusal() : providersImport(store, await readFile(path, 'utf8'))
  } catch (error) {
    return importRefusal(`读取失败：${faultText(error)}`)
  }
}
