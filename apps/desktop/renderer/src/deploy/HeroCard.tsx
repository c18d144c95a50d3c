import type { DeployServer, DeployTarget, DeployVersion } from '@kelvaron/shared'
import { Button } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import {
  canRestartTarget,
  DEPLOY_RUN_LABELS,
  DEPLOY_SOURCE_LABELS,
  DRAFT_HINT,
  dotOf,
  formatDeployAgo,
  formatDeployTime,
  hostLabel,
  retentionOf,
} from './deploy-words.ts'
import { stepNames } from './publish-plan.ts'
import { type DeployRunView, isRunning } from './run-views.ts'

interface HeroCardProps {
  readonly target: DeployTarget
  readonly server: DeployServer | undefined
  readonly version: DeployVersion | undefined
  /** Why the version before can't be brought back; empty when it can. */
  readonly noWayBack: string
  readonly run: DeployRunView | undefined
  readonly isOpen: boolean
  readonly onToggle: () => void
  readonly onPublish: () => void
  readonly onRestart: () => void
  readonly onRollback: () => void
  readonly onStop: () => void
  readonly onEdit: () => void
}

/** What is on the server, and what can be done with it. */
export function HeroCard(props: HeroCardProps) {
  const {
    target,
    server,
    version,
    noWayBack,
    run,
    isOpen,
    onToggle,
    onPublish,
    onRestart,
    onRollback,
    onStop,
    onEdit,
  } = props
  const isBusy = isRunning(run)
  const isBroken = version && !version.ok && !isBusy
  return (
    <section className="card hero" aria-label={target.name}>
      <div className="hero__main">
        <div className="hero__text">
          <p className="hint">{version ? '当前版本' : '尚未发布'}</p>
          <div className="hero__id">
            <span className={dotOf(version)} />
            {version?.id ?? '（未发布）'}
            {version ? (
              <span className="hero__ago" title={formatDeployTime(version.at)}>
                {version.note && !isBroken ? `${version.note} · ` : ''}
                {formatDeployAgo(version.at)}
              </span>
            ) : null}
            {isBroken ? (
              <span
                className="badge badge--busy"
                title={`服务器上的文件可能不全，或新旧混在一起：${noWayBack ? '请重新发布' : '可以重新发布，或回滚上一版'}`}
              >
                {version.note || '没有完成'}
              </span>
            ) : null}
            {version?.ok && version.warnings?.length ? (
              <span className="badge badge--busy">{version.warnings.join(' · ')}</span>
            ) : null}
          </div>
          <p className="hint">
            <span className="mono">{hostLabel(server)}</span> ·{' '}
            {target.remoteDir ? (
              <>
                <span className="mono">{target.remoteDir}</span> ·{' '}
              </>
            ) : null}
            {stepNames(target).length}&nbsp;个流程步骤 · {target.verifiedAt ? '已检验' : '未检验'}
          </p>
        </div>
        <div className="hero__acts">
          {target.draft ? <span className="badge badge--busy">草稿</span> : null}
          {isBusy ? (
            <Button look="danger" icon="stop" busy={run?.isStopping} onClick={onStop}>
              {run?.isStopping ? '终止中…' : `终止${DEPLOY_RUN_LABELS[run?.kind ?? 'publish']}`}
            </Button>
          ) : (
            <>
              <Button
                look="primary"
                icon="deploy"
                disabled={target.draft}
                title={target.draft ? DRAFT_HINT : undefined}
                onClick={onPublish}
              >
                一键发布
              </Button>
              {canRestartTarget(target) ? (
                <Button
                  disabled={target.draft}
                  title="按「项目重启」页签配置的命令重启并做健康检查（不发版不覆盖）"
                  onClick={onRestart}
                >
                  重启项目
                </Button>
              ) : null}
            </>
          )}
          <Button
            look="quiet"
            icon="rollback"
            fold
            disabled={isBusy || noWayBack !== ''}
            title={noWayBack || '回滚到上一版'}
            onClick={onRollback}
          >
            回滚上一版
          </Button>
          <Button look="quiet" icon="pencil" fold title="编辑" onClick={onEdit}>
            编辑
          </Button>
        </div>
      </div>
      {isOpen ? <TargetFacts target={target} /> : null}
      <button
        type="button"
        className="hero__fold"
        aria-expanded={isOpen}
        title={isOpen ? '收起详情' : '展开详情'}
        aria-label={isOpen ? '收起详情' : '展开详情'}
        onClick={onToggle}
      >
        <Icon name={isOpen ? 'chevron-up' : 'chevron-down'} size={12} />
      </button>
    </section>
  )
}

/** What will run where. */
function TargetFacts({ target }: { readonly target: DeployTarget }) {
  const { source, steps, localArtifactDir, localBuildCmd, artifactPath, uploadPath, gitPullCmd, gitBuildCmd } = target
  const commandCount = steps.reduce((count, { commands }) => count + commands.length, 0)
  const retention = retentionOf(target)
  const facts: readonly (readonly [name: string, value: string, isMono?: boolean])[] = [
    ['制品来源', DEPLOY_SOURCE_LABELS[source]],
    ...(source === 'local'
      ? ([
          ['项目目录', localArtifactDir || '—', true],
          ['编译操作', localBuildCmd || '—', true],
          ...(artifactPath ? ([['产物位置', artifactPath, true]] as const) : []),
          ...(uploadPath ? ([['上传目标', uploadPath, true]] as const) : []),
        ] as const)
      : []),
    ...(source === 'git'
      ? ([
          ['远端拉取', gitPullCmd || '—', true],
          ['远端构建', gitBuildCmd || '—', true],
        ] as const)
      : []),
    ['发布流程', stepNames(target).join(' → ') || '—'],
    ['命令总数', `${commandCount} 条${retention ? ` · 保留 ${retention}` : ''}`],
  ]
  return (
    <dl className="facts">
      {facts.map(([name, value, isMono]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd className={isMono ? 'mono' : undefined}>{value}</dd>
        </div>
      ))}
    </dl>
  )
}
