import type { DeployStep } from '@kelvaron/shared'
import { effectiveBackupParams, splitBackupFiles } from './backup-card.ts'
import { type BuildCard, DEFAULT_WAIT_SEC, isStepComplete } from './target-editor-state.ts'

/** Says what a card will do and where. Empty while that isn't settled. */
export function describeStep(step: DeployStep, build: BuildCard | undefined): string {
  const { kind, params, commands } = step
  if (!isStepComplete(step)) return ''
  if (kind === 'upload') return `把「${build?.name || '本地编译'}」的产物传到服务器的 ${params?.dest?.trim()}`
  if (!params || kind === 'custom') return `在服务器上依次执行 ${commands.length} 条命令`
  switch (kind) {
    case 'backup': {
      const { mode, scope, files, prefix } = effectiveBackupParams(params)
      const what = scope === 'files' ? splitBackupFiles(files ?? '').join('、') || '指定文件' : '全部内容'
      const way = mode === 'copy' ? '复制' : '移动'
      return `把 ${params.srcDir?.trim()} 的${what}${way}到 ${params.backupRoot?.trim()} 下的新目录「${prefix || 'bak'}-发布时间」`
    }
    case 'update':
    case 'restart': {
      const lines = (params.cmdsText ?? '').split('\n').filter((line) => line.trim())
      const place = params.dir?.trim() || '登录目录'
      if (lines.length === 0) return `进入 ${place}，后面的命令从这里执行`
      const wait = kind === 'restart' ? `，最多等 ${params.waitSec ?? DEFAULT_WAIT_SEC} 秒启动完成` : ''
      return `在服务器的 ${place} 执行 ${lines.length === 1 ? lines[0]?.trim() : `${lines.length} 条命令`}${wait}`
    }
    case 'health':
      return `在服务器上请求 ${params.url?.trim()}，看服务是否正常`
    case 'gc':
      return `${params.root?.trim()} 里${keptOf(step)}，其余删除`
  }
}

export function describeBuild({ dir, cmd }: BuildCard): string {
  if (!dir.trim()) return ''
  return cmd.trim() ? `在本机的 ${dir.trim()} 执行 ${cmd.trim()}` : `直接取 ${dir.trim()} 里已有的产物`
}

function keptOf({ params }: DeployStep): string {
  return params?.mode === 'days' ? `只留 ${params.days ?? 30} 天内的版本` : `只留最近 ${params?.count ?? 5} 个版本`
}
