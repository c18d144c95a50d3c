import type { ProviderPublicView } from '@kelvaron/shared'
import { type DragEvent, type KeyboardEvent, memo } from 'react'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon } from '../widgets/Icon.tsx'
import { Menu, MenuItem, useMenu } from '../widgets/Menu.tsx'
import type { Balance } from './models-state.ts'
import { ProviderLogo } from './ProviderLogo.tsx'
import { splitNameRemark } from './provider-rules.ts'

export type CardAction = 'activate' | 'balance' | 'edit' | 'duplicate' | 'test' | 'delete'

interface ProviderCardProps {
  readonly entry: ProviderPublicView
  readonly isLive: boolean
  /** Another program has put something else in its place. */
  readonly isOverridden: boolean
  /** Why its last test failed. */
  readonly fault: string | undefined
  readonly balance: Balance | undefined
  readonly busy: boolean
  readonly isActivating: boolean
  /** `other`: the test of another card is under way. */
  readonly testing: 'this' | 'other' | undefined
  readonly isDragged: boolean
  readonly onAction: (action: CardAction, entry: ProviderPublicView) => void
  readonly onDragStart: (id: string, event: DragEvent<HTMLElement>) => void
  readonly onDragEnter: (id: string) => void
  readonly onStep: (id: string, step: -1 | 1) => void
}

const PLACES: Readonly<Record<string, -1 | 1>> = { ArrowUp: -1, ArrowDown: 1 }

/** One entry: whether it is on, what is wrong with it, and what can be done with it. */
export const ProviderCard = memo(function ProviderCard(props: ProviderCardProps) {
  const { entry, isLive, isOverridden, fault, balance, busy, isActivating, testing, isDragged } = props
  const { onAction, onDragStart, onDragEnter, onStep } = props
  const { id, name, baseUrl, model, kimiType, hasKey } = entry
  const { main, remark } = splitNameRemark(name)
  const more = useMenu()
  const amount = typeof balance === 'object' ? balance.text : undefined

  function onGripKey(event: KeyboardEvent) {
    const step = PLACES[event.key]
    if (!step) return
    event.preventDefault()
    onStep(id, step)
  }

  return (
    <li
      className={classNames('provider', isLive && 'is-live', isDragged && 'is-drag')}
      data-provider-id={id}
      onDragEnter={() => onDragEnter(id)}
    >
      <button
        type="button"
        className="provider__grip"
        title="按住拖动调整顺序"
        aria-label={`调整「${name}」的顺序：上下方向键`}
        draggable
        onDragStart={(event) => onDragStart(id, event)}
        onKeyDown={onGripKey}
      >
        <Icon name="drag" size={14} />
      </button>
      <ProviderLogo name={name} baseUrl={baseUrl} />
      <div className="grow">
        <div className="line">
          <h3 className="cut" title={name}>
            {main}
            {remark ? <span className="provider__remark"> · {remark}</span> : null}
          </h3>
          {isLive ? <span className="badge badge--accent">启用中</span> : null}
          {isLive || isOverridden ? null : <span className="badge badge--plain">未启用</span>}
          {isOverridden ? <span className="badge badge--busy">被外部覆盖</span> : null}
          {hasKey ? null : <span className="badge badge--busy">密钥未配置</span>}
        </div>
        <div className="provider__url mono cut">{baseUrl}</div>
        <div className="provider__meta cut">
          {model ? (
            <>
              模型 <span className="mono">{model}</span>
            </>
          ) : (
            '模型：跟随端点默认'
          )}
          {kimiType ? ` · ${kimiType}` : null}
          {amount ? (
            <span title={`余额来源：${amount}`}>
              {' · 余额 '}
              <span className="num">{amount}</span>
            </span>
          ) : null}
        </div>
        {fault ? (
          <div className="provider__fault" title={fault}>
            <Icon name="alert" size={12} />
            <span className="cut">{fault}</span>
          </div>
        ) : null}
      </div>
      <div className="provider__acts">
        {/* One button in both states, so that whoever pressed it keeps the focus. */}
        <Button
          look={isLive ? 'quiet' : 'default'}
          icon={isLive ? 'check' : undefined}
          className={classNames(isLive && 'provider__on', isActivating && 'is-busy')}
          busy={isActivating}
          disabled={busy && !isLive}
          aria-disabled={isLive || undefined}
          title={
            isLive
              ? '该 CLI 的配置文件现在用的就是它；要换只需在别的条目上点「启用」'
              : '写入该 CLI 的配置文件，并用条目主模型发一次真实请求做预检（新打开的终端生效）'
          }
          onClick={() => {
            if (!isLive) onAction('activate', entry)
          }}
        >
          <span>{isLive ? '启用中' : '启用'}</span>
        </Button>
        {hasKey ? (
          <Button
            look="quiet"
            fold
            icon="wallet"
            busy={balance === 'asking'}
            disabled={busy}
            aria-label="余额"
            title="查余额：DeepSeek / Kimi / 硅基流动 / OpenRouter / one-api 系中转支持；OpenAI、Anthropic、Gemini、通义、智谱官方 key 查不了"
            onClick={() => onAction('balance', entry)}
          >
            余额
          </Button>
        ) : (
          <span />
        )}
        <Button
          look="quiet"
          fold
          icon="pencil"
          disabled={busy}
          aria-label="编辑"
          title="编辑"
          onClick={() => onAction('edit', entry)}
        >
          编辑
        </Button>
        <IconButton
          icon="more"
          label="更多：复制 / 测试连接 / 删除"
          busy={testing === 'this'}
          disabled={busy || testing !== undefined}
          {...more.button}
        />
        {more.open ? (
          <Menu label="更多" {...more.menu}>
            <MenuItem icon="copy" disabled={busy} onSelect={() => onAction('duplicate', entry)}>
              复制
            </MenuItem>
            <MenuItem icon="plug" disabled={busy || testing !== undefined} onSelect={() => onAction('test', entry)}>
              测试连接
            </MenuItem>
            <hr />
            <MenuItem icon="trash" danger disabled={busy} onSelect={() => onAction('delete', entry)}>
              删除
            </MenuItem>
          </Menu>
        ) : null}
      </div>
    </li>
  )
})
