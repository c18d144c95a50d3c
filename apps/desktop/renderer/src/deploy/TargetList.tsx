import { type DeployServer, type DeployTarget, type DeployVersion, listOf, text } from '@kelvaron/shared'
import { memo, useState } from 'react'
import { readPageJson, writePageJson } from '../base/page-storage.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Empty } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { DEPLOY_SOURCE_LABELS, DRAFT_HINT, dotOf, formatDeployAgo, hostLabel, troubleOf } from './deploy-words.ts'
import { groupTargets } from './target-groups.ts'

const COLLAPSED_KEY = 'deploy-collapsed-groups'

/** `waiting`: for an answer of the user. */
type TargetActivity = 'running' | 'waiting' | undefined

interface TargetActions {
  readonly onSelect: (target: DeployTarget) => void
  readonly onPublish: (target: DeployTarget) => void
  readonly onExport: (target: DeployTarget) => void
  readonly onDelete: (target: DeployTarget) => void
}

interface TargetListProps extends TargetActions {
  readonly targets: readonly DeployTarget[]
  readonly servers: readonly DeployServer[]
  /** By target: the one on the server. */
  readonly currentVersions: ReadonlyMap<string, DeployVersion>
  readonly selectedId: string
  readonly activityOf: (targetId: string) => TargetActivity
}

export function TargetList(props: TargetListProps) {
  const { targets, servers, currentVersions, selectedId, activityOf, ...actions } = props
  const [collapsed, setCollapsed] = useState(() => readPageJson(COLLAPSED_KEY, listOf(text)) ?? [])

  function toggle(group: string) {
    const next = collapsed.includes(group) ? collapsed.filter((other) => other !== group) : [...collapsed, group]
    setCollapsed(next)
    writePageJson(COLLAPSED_KEY, next)
  }

  return (
    <aside className="deploy__list scroll">
      <header className="line deploy__title">
        <h2>发布中心</h2>
        <span className="count">{targets.length}</span>
      </header>
      {targets.length === 0 ? <Empty title="还没有发布配置">点「新建配置」接管一台服务器上的现有部署</Empty> : null}
      {groupTargets(targets).map(({ group, members }) => {
        const name = group || '未分组'
        const isOpen = !collapsed.includes(group)
        const activities = members.map(({ id }) => activityOf(id))
        return (
          <section key={group} aria-label={name}>
            <button
              type="button"
              className="fold"
              aria-expanded={isOpen}
              title={isOpen ? `收起「${name}」组` : `展开「${name}」组`}
              onClick={() => toggle(group)}
            >
              <Icon name={isOpen ? 'chevron-down' : 'chevron-right'} size={12} />
              {name}
              <span className="count">{members.length}</span>
              <span className="grow" />
              <GroupDot activities={activities} />
            </button>
            {isOpen
              ? members.map((target, place) => (
                  <DeployTargetRow
                    key={target.id}
                    target={target}
                    host={hostLabel(servers.find(({ id }) => id === target.serverId))}
                    version={currentVersions.get(target.id)}
                    isSelected={target.id === selectedId}
                    activity={activities[place]}
                    {...actions}
                  />
                ))
              : null}
          </section>
        )
      })}
    </aside>
  )
}

function GroupDot({ activities }: { readonly activities: readonly TargetActivity[] }) {
  if (activities.includes('waiting')) return <span className="dot dot--wait" title="组内有发布等待处理" />
  return activities.includes('running') ? <span className="dot dot--busy" title="组内有发布进行中" /> : null
}

interface DeployTargetRowProps extends TargetActions {
  readonly target: DeployTarget
  readonly host: string
  readonly version: DeployVersion | undefined
  readonly isSelected: boolean
  readonly activity: TargetActivity
}

/** Many runs at once redraw only the rows that have changed. */
const DeployTargetRow = memo(function DeployTargetRow(props: DeployTargetRowProps) {
  const { target, host, version, isSelected, activity, onSelect, onPublish, onExport, onDelete } = props
  const { name, draft } = target
  const trouble = version && troubleOf(version)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its name is the button for the keyboard
    // biome-ignore lint/a11y/useKeyWithClickEvents: its name is the button for the keyboard
    <div className={classNames('target', isSelected && 'is-selected')} onClick={() => onSelect(target)}>
      <div className="line target__name">
        <button type="button" className="cut" title={name} aria-current={isSelected || undefined}>
          {name}
        </button>
        {activity === 'running' ? <Icon name="spinner" size={12} spin /> : null}
        {activity === 'waiting' ? (
          <span className="dot dot--wait" role="img" aria-label="等待处理" title="等待处理" />
        ) : null}
        {draft ? (
          <span className="badge badge--busy" title="草稿：填了一半的配置，编辑页点「保存」转正式后才能发布">
            草稿
          </span>
        ) : (
          <span className="badge badge--line" title="正式配置：可执行发布">
            正式
          </span>
        )}
        <span className="badge badge--plain">{DEPLOY_SOURCE_LABELS[target.source]}</span>
      </div>
      <div className="target__host mono cut" title={host}>
        {host}
      </div>
      <div className="target__foot">
        <span className={dotOf(version)} />
        <span className="num cut" title={trouble}>
          {trouble ? '⚠ ' : ''}
          {version?.id ?? '未发布过'}
          {version ? <span className="target__ago"> · {formatDeployAgo(version.at)}</span> : null}
        </span>
        <span title={publishHint(target, activity)}>
          <Button
            size="s"
            disabled={draft || activity !== undefined}
            onClick={(event) => {
              event.stopPropagation()
              onPublish(target)
            }}
          >
            发布
          </Button>
        </span>
      </div>
      <div className="target__acts">
        <IconButton
          size="s"
          icon="external"
          label="导出配置"
          title="导出配置（分享给同事：服务器+步骤可复用）"
          onClick={(event) => {
            event.stopPropagation()
            onExport(target)
          }}
        />
        <IconButton
          size="s"
          className="btn--quiet btn--danger"
          icon="trash"
          label="删除该配置"
          // a run without its target could be watched and stopped no more
          disabled={activity !== undefined}
          onClick={(event) => {
            event.stopPropagation()
            onDelete(target)
          }}
        />
      </div>
    </div>
  )
})

function publishHint({ name, draft }: DeployTarget, activity: TargetActivity): string {
  if (draft) return DRAFT_HINT
  return activity ? '这个配置正在发布中' : `立即发布「${name}」`
}
