import type { DeployStep } from '@kelvaron/shared'
import { takesAway } from '@kelvaron/shared/command-line'
import { cdTargetOf, entersOnly } from '../remote/command-rules.ts'
import type { RunTools } from './run-tools.ts'
import { goesByOwnList, holdsLiveFolder } from './version-cleanup.ts'

/** Why a command is passed over: it would leave the service without its files. */
export function refusalOf(tools: RunTools, step: DeployStep, command: string): string | undefined {
  if (step.kind === 'backup' && tools.target.source === 'none' && takesAway(command)) {
    return '本配置不上传新版本，移走现有文件会清空服务，已跳过'
  }
  if (step.kind !== 'gc') return undefined
  const root = step.params?.root?.trim() || cdTargetOf(step.commands[0] ?? '')
  if (root !== undefined && holdsLiveFolder(tools, root)) return '要清理的目录包含部署目录，已跳过'
  // of an earlier version, or brought along by a colleague's configuration
  const isBlind = step.params && !entersOnly(command) && !goesByOwnList(command, tools.target)
  return isBlind ? '分不清哪些备份属于这份配置，已跳过清理：打开配置再保存一次就好' : undefined
}
