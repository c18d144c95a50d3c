import {
  clockText,
  type DeployRunKind,
  type DeployServer,
  type DeployTarget,
  type DeployVersion,
  dayKeyOf,
  twoDigits,
} from '@kelvaron/shared'

export const DEPLOY_SOURCE_LABELS: Readonly<Record<DeployTarget['source'], string>> = {
  git: '其它',
  local: '项目发布',
  none: '项目重启',
}

export const DEPLOY_VIA_LABELS: Readonly<Record<DeployVersion['via'], string>> = {
  git: '远端拉取',
  local: '本地上传',
  manual: '手动接管',
}

export const DEPLOY_RUN_LABELS: Readonly<Record<DeployRunKind, string>> = {
  publish: '发布',
  restart: '重启',
  rollback: '回滚',
}

export const DRAFT_HINT = '草稿不可发布——进编辑页点「保存」转为正式配置'

/** Green only where nothing is wrong with it. */
export function dotOf(version: Pick<DeployVersion, 'ok' | 'warnings'> | undefined): string {
  if (!version) return 'dot'
  if (!version.ok) return 'dot dot--fail'
  return version.warnings?.length ? 'dot' : 'dot dot--idle'
}

/** What has to be known of it before anything else. */
export function troubleOf({ ok, warnings = [] }: Pick<DeployVersion, 'ok' | 'warnings'>): string {
  return ok ? warnings.join(' · ') : '没有完成'
}

export function formatDeployAgo(at: number): string {
  const seconds = Math.floor((Date.now() - at) / 1000)
  if (seconds < 60) return '刚刚'
  if (seconds < 3600) return `${Math.floor(seconds / 60)} 分钟前`
  if (seconds < 86_400) return `${Math.floor(seconds / 3600)} 小时前`
  return `${Math.floor(seconds / 86_400)} 天前`
}

/** The year only where it isn't this one. */
export function formatDeployTime(at: number): string {
  const date = new Date(at)
  const day = dayKeyOf(at)
  const isThisYear = date.getFullYear() === new Date().getFullYear()
  return `${isThisYear ? day.slice(5) : day} ${clockText(at)}`
}

/** As a step's row shows it: `12.3s`. */
export function formatStepTime(ms: number): string {
  return `${(ms / 1000).toFixed(1)}s`
}

/** For what still goes on: `8 秒`, `3 分 05 秒`. */
export function formatElapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  return seconds < 60 ? `${seconds} 秒` : `${Math.floor(seconds / 60)} 分 ${twoDigits(seconds % 60)} 秒`
}

export function hostLabel(server: DeployServer | undefined): string {
  return server ? `${server.user}@${server.host}` : '（未选服务器）'
}

export function canRestartTarget(target: DeployTarget): boolean {
  return restartCommandCount(target) > 0
}

/** How many commands a restart runs. */
export function restartCommandCount({ steps }: DeployTarget): number {
  return steps
    .filter(({ kind }) => kind === 'restart' || kind === 'health' || kind === 'custom')
    .reduce((count, { commands }) => count + commands.length, 0)
}

/** What the first clean-up card keeps: `5 版` or `30 天`. Empty: nothing is cleaned up. */
export function retentionOf({ steps }: DeployTarget): string {
  const params = steps.find(({ kind }) => kind === 'gc')?.params
  if (!params?.root?.trim()) return ''
  return params.mode === 'days' ? `${params.days ?? 30} 天` : `${params.count ?? 5} 版`
}
