import type { DeployVersion } from '@kelvaron/shared'
import { memo, useState } from 'react'
import { Button } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { DEPLOY_VIA_LABELS, dotOf, formatDeployAgo, formatDeployTime } from './deploy-words.ts'
import { StepList } from './StepList.tsx'
import { copyOf, restoresOf } from './version-history.ts'

interface VersionListProps {
  /** Of one target, newest first. */
  readonly versions: readonly DeployVersion[]
  readonly isRunning: boolean
  readonly onOpen: () => void
  readonly onRollback: (version: DeployVersion) => void
}

const cardKey = ({ id, at }: DeployVersion) => `${id}-${at}`

/** Drawn anew only when it has changed: it is long, and a run beside it is busy. */
export const VersionList = memo(function VersionList({ versions, isRunning, onOpen, onRollback }: VersionListProps) {
  /** Cards by their key, and logs by key and row. */
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set())
  const toggle = (key: string) =>
    setOpen(open.has(key) ? new Set([...open].filter((other) => other !== key)) : new Set([...open, key]))

  if (versions.length === 0) {
    const hint = isRunning ? '还没有版本' : '还没有版本，点上方「一键发布」上架第一个'
    return <p className="card versions versions--none">{hint}</p>
  }
  return (
    <ul className="card versions">
      {versions.map((version, place) => {
        const key = cardKey(version)
        return (
          <DeployVersionCard
            key={key}
            version={version}
            isLive={place === 0}
            isGone={copyOf(versions, version)?.gone === true}
            hasMapping={restoresOf(versions, version).length > 0}
            isRunning={isRunning}
            isOpen={open.has(key)}
            isLogOpen={(row) => open.has(`${key}|${row}`)}
            onToggle={() => {
              if (!open.has(key)) onOpen()
              toggle(key)
            }}
            onToggleLog={(row) => toggle(`${key}|${row}`)}
            onRollback={() => onRollback(version)}
          />
        )
      })}
    </ul>
  )
})

interface DeployVersionCardProps {
  readonly version: DeployVersion
  /** It is on the server now, as far as anybody knows. */
  readonly isLive: boolean
  /** Its copy was deleted on the server. */
  readonly isGone: boolean
  readonly hasMapping: boolean
  readonly isRunning: boolean
  readonly isOpen: boolean
  readonly isLogOpen: (row: number) => boolean
  readonly onToggle: () => void
  readonly onToggleLog: (row: number) => void
  readonly onRollback: () => void
}

function DeployVersionCard(props: DeployVersionCardProps) {
  const { version, isLive, isGone, hasMapping, isRunning, isOpen, isLogOpen, onToggle, onToggleLog, onRollback } = props
  const { id, at, via, note, warnings = [], steps } = version
  return (
    <li className="version">
      <div className="version__head">
        <button
          type="button"
          className="version__open"
          aria-expanded={isOpen}
          title="点击展开/收起本次执行流程"
          onClick={onToggle}
        >
          <Icon name={isOpen ? 'chevron-down' : 'chevron-right'} size={12} />
          <span className={dotOf(version)} />
          <strong className="num">{id}</strong>
          {isLive ? <span className="badge badge--accent">当前</span> : null}
          <span className="badge badge--line version__via">{DEPLOY_VIA_LABELS[via]}</span>
          <span className="dim cut grow">
            {[...warnings.map((warning) => `⚠ ${warning}`), note].filter(Boolean).join(' · ')}
          </span>
          <span className="hint num version__at" title={formatDeployAgo(at)}>
            {formatDeployTime(at)}
          </span>
        </button>
        <span className="version__back">
          {isGone ? <span className="hint">备份已被清理或覆盖</span> : null}
          {!isLive && !isGone ? (
            <Button
              size="s"
              look="quiet"
              disabled={isRunning || !hasMapping}
              title={hasMapping ? '按备份把这一版换回来' : '它被替换时没有留下能自动还原的备份'}
              onClick={onRollback}
            >
              回滚到此版
            </Button>
          ) : null}
        </span>
      </div>
      {isOpen && steps.length > 0 ? (
        <StepList steps={steps} isLogOpen={(_, row) => isLogOpen(row)} onToggle={(_, row) => onToggleLog(row)} />
      ) : null}
      {isOpen && steps.length === 0 ? (
        <p className="hint version__none">（该版本未留存执行流程——旧记录或演练数据）</p>
      ) : null}
    </li>
  )
}
