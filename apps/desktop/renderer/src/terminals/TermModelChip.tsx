import { factsOf, type ProviderPublicView } from '@kelvaron/shared'
import { useEffect, useRef, useState } from 'react'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Dialog } from '../widgets/Dialog.tsx'
import { Notice, Spinner } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { Menu, MenuItem } from '../widgets/Menu.tsx'
import {
  type ChipSource,
  defaultLabel,
  describeChip,
  liveProvider,
  placeChipMenu,
  providerFault,
  providersOf,
} from './model-chip.ts'
import { loadProviderList, useProviderList } from './provider-list.ts'

interface TermModelChipProps extends ChipSource {
  readonly busy: boolean
  readonly onApply: (providerId: string | null, restartNow: boolean) => void
  readonly isOpen: boolean
  readonly onOpen: (isOpen: boolean) => void
}

interface Choice {
  readonly providerId: string | null
  readonly name: string
  readonly model: string
}

/** Which model provider a terminal uses, and the menu to give it another one. */
export function TermModelChip(props: TermModelChipProps) {
  const { cli, providerId, busy, onApply, isOpen, onOpen } = props
  /** Keeps its place also in a narrow pane, which has no room for the chip. */
  const place = useRef<HTMLSpanElement>(null)
  const answer = useProviderList()
  const [isLoading, setIsLoading] = useState(false)
  const [choice, setChoice] = useState<Choice | null>(null)
  const { text, tooltip, isPending } = describeChip(answer, props)
  const providers = providersOf(answer, cli)
  const live = liveProvider(answer, cli)

  useEffect(() => {
    if (!isOpen) return
    setIsLoading(true)
    // other programs may have written into the agents' files
    void loadProviderList().then(() => setIsLoading(false))
  }, [isOpen])

  function choose(wanted: Choice) {
    if (wanted.providerId !== providerId) setChoice(wanted)
  }

  function apply(restartNow: boolean) {
    if (choice) onApply(choice.providerId, restartNow)
    setChoice(null)
  }

  return (
    <>
      <span ref={place} className="modelplace">
        <button
          type="button"
          className={classNames('modelchip', isPending && 'is-pending')}
          title={tooltip}
          aria-haspopup="menu"
          aria-expanded={isOpen}
          onClick={() => onOpen(!isOpen)}
        >
          <i />
          <span className="cut">{text}</span>
          {isPending ? <Icon name="refresh" size={12} /> : null}
          <Icon name="chevron-down" size={12} />
        </button>
      </span>
      {isOpen ? (
        <Menu
          label="本终端模型"
          className="modelmenu"
          anchorRef={place}
          onClose={() => onOpen(false)}
          placeAt={(anchor) => {
            const area = place.current?.closest('.panes')?.getBoundingClientRect() ?? { top: 0, bottom: innerHeight }
            const { up, maxHeight } = placeChipMenu(anchor, area, innerHeight)
            const edge = up ? { bottom: innerHeight - anchor.top + 6 } : { top: anchor.bottom + 6 }
            return { ...edge, right: innerWidth - anchor.right, maxHeight }
          }}
        >
          <div className="quick__head">
            <span className="grow">本终端模型</span>
            <IconButton size="s" icon="close" iconSize={12} label="收起" onClick={() => onOpen(false)} />
          </div>
          <MenuItem
            checked={providerId === null}
            note={live ? [live.name, live.model].filter(Boolean).join(' · ') : defaultLabel(answer, cli)}
            onSelect={() => choose({ providerId: null, name: live?.name ?? '官方模型', model: live?.model ?? '' })}
          >
            设置里的默认模型
          </MenuItem>
          {providers.map((provider) => (
            <ProviderItem
              key={provider.id}
              provider={provider}
              isChosen={provider.id === providerId}
              onChoose={({ id, name, model }) => choose({ providerId: id, name, model })}
            />
          ))}
          {isLoading ? (
            <div className="menu__head">
              <Spinner label="读取供应商…" />
            </div>
          ) : null}
          {providers.length === 0 && !isLoading ? (
            <p className="menu__head">
              还没有 {factsOf(cli).label} 供应商。到左侧「模型」里添加后，这里就能按终端切换。
            </p>
          ) : null}
          <p className="quick__hint">只影响这个终端；其它终端继续使用各自模型</p>
        </Menu>
      ) : null}
      {choice ? (
        <Dialog
          icon="model"
          title="切换本终端模型"
          width={440}
          closeButton
          onClose={() => setChoice(null)}
          footer={
            <>
              <Button size="l" onClick={() => setChoice(null)}>
                取消
              </Button>
              <Button size="l" data-first-focus={busy ? '' : undefined} onClick={() => apply(false)}>
                稍后刷新生效
              </Button>
              <Button size="l" look="primary" icon="refresh" onClick={() => apply(true)}>
                立即刷新生效
              </Button>
            </>
          }
        >
          <div className="modelchoice">
            <strong>{choice.name}</strong>
            <span className="hint">
              {[choice.providerId === null ? '设置默认' : '仅本终端', choice.model].filter(Boolean).join(' · ')}
            </span>
            <p>只刷新当前终端，不关闭应用，其它终端不受影响。刷新后从新对话开始。</p>
            {busy ? (
              <Notice tone="busy" icon="alert">
                正在执行任务，刷新会中断。
              </Notice>
            ) : null}
          </div>
        </Dialog>
      ) : null}
    </>
  )
}

interface ProviderItemProps {
  readonly provider: ProviderPublicView
  readonly isChosen: boolean
  readonly onChoose: (provider: ProviderPublicView) => void
}

function ProviderItem({ provider, isChosen, onChoose }: ProviderItemProps) {
  const { name, model } = provider
  const fault = providerFault(provider)
  return (
    <MenuItem
      checked={isChosen}
      disabled={fault !== ''}
      note={[model, fault].filter(Boolean).join(' · ')}
      title={fault ? `${name}：${fault}（请先在左侧「模型」里补全）` : `${name} · ${model}`}
      onSelect={() => onChoose(provider)}
    >
      {name}
    </MenuItem>
  )
}
