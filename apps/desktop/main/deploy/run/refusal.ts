import type { DeployStep } from '@kelvaron/shared'
import { cdTargetOf } from './commands.ts'
import type { RunTools } from './run-tools.ts'
import { holdsLiveFolder } from './version-cleanup.ts'

/** Why a command is passed over: it would leave the service without its files. */
export function refusalOf(tools: RunTools, step: DeployStep, command: string): string | undefined {
  if (
    step.kind === 'backup' &&
    tools.target.source === 'none' &&
    /(?:^|[;&|]\s*)(?:sudo\s+)?mv\s/.test(command.trim())
  ) {
    return '本配置不上传新版本，移走现有文件会清空服务，已跳过'
  }
  if (step.kind !== 'gc') return undefined
  const root = step.params?.root?.trim() || cdTargetOf(step.commands[0]?.trim() ?? '')
  return root !== undefined && holdsLiveFolder(tools, root) ? '要清理的目录包含部署目录，已跳过' : undefined
}
