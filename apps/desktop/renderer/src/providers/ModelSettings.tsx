import type { CliKind, HookStateAnswer } from '@kelvaron/shared'
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { useSetting } from '../base/settings.ts'
import { Button } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { Popover } from '../widgets/Popover.tsx'
import { CLI_TABS, restorableKinds } from './provider-rules.ts'
import type { Providers } from './use-providers.ts'

/** The hooks are written into the agents' files once the setting is stored. */
const HOOKS_SETTLE_MS = 600

interface ModelSettingsProps {
  readonly anchorRef: RefObject<Element | null>
  readonly providers: Providers
  /** Why nothing can be restored here yet; empty when it can. */
  readonly gate: string
  readonly exported: readonly CliKind[]
  readonly onExported: (clis: readonly CliKind[]) => void
  readonly onRestore: () => void
  readonly onClose: () => void
}

/** What belongs to the models as a whole. */
export function ModelSettings(props: ModelSettingsProps) {
  const { anchorRef, providers, gate, exported, onExported, onRestore, onClose } = props
  const { state, imports } = providers
  const { answer, busy, isFileBusy } = state
  const hasRestorable = answer !== undefined && restorableKinds(answer).length > 0
  return (
    <Popover title="模型设置" anchorRef={anchorRef} onClose={onClose}>
      <section>
        <Heading
          about={[
            '把 CLI 自己的配置文件恢复成官方默认。',
            '改动前自动备份（.kelvaron-bak-*，留最近 5 份）；',
            '可按写痕回滚我们写入的键与配置段，被其他工具改过的键会跳过、在结果里点名。',
            '恢复是 per-CLI 的（一次可勾多个）。',
          ]}
        >
          恢复官方配置
        </Heading>
        <span title={gate || undefined}>
          <Button
            icon="rollback"
            disabled={!answer || busy || gate !== ''}
            title={gate ? undefined : `恢复官方配置${hasRestorable ? '' : '（当前没有启用中的供应商）'}`}
            onClick={onRestore}
          >
            选择要恢复的 CLI…
          </Button>
        </span>
      </section>
      <SenseSwitch />
      <section>
        <Heading
          about={[
            '导出：把所选 CLI 的供应商（名称/Base URL/API Key/模型/分档）写成 JSON 文件。',
            '导入：读回该文件，按 Base URL + API Key 判重——重复的跳过，只建不启用。',
            '⚠ 导出文件里的 API Key 是明文，导出文件请勿外发。',
          ]}
        >
          导入 / 导出模型配置
        </Heading>
        <div className="ticks">
          {CLI_TABS.map(({ key, label }) => (
            <label key={key} className="tick">
              <input
                className="check"
                type="checkbox"
                checked={exported.includes(key)}
                onChange={() =>
                  onExported(CLI_TABS.map((tab) => tab.key).filter((cli) => exported.includes(cli) !== (cli === key)))
                }
              />
              {label}
            </label>
          ))}
        </div>
        <div className="line">
          <Button
            icon="upload"
            disabled={isFileBusy}
            title="把所选 CLI 的模型配置导出为 JSON 文件"
            onClick={() => void imports.exportFile(exported)}
          >
            导出…
          </Button>
          <Button
            icon="download"
            disabled={isFileBusy}
            title="从 JSON 文件导入模型配置（按 Base URL + Key 判重，重复跳过）"
            onClick={() => void imports.importFile()}
          >
            导入…
          </Button>
        </div>
      </section>
    </Popover>
  )
}

interface HeadingProps {
  readonly about: readonly string[]
  readonly children: ReactNode
}

function Heading({ about, children }: HeadingProps) {
  return (
    <h3>
      {children}
      <span title={about.join('\n')}>
        <Icon name="info" size={14} />
        <span className="sr">{about.join('')}</span>
      </span>
    </h3>
  )
}

/** Whether the agents report to us by entries in their own configuration. */
function SenseSwitch() {
  const [isOn, setIsOn] = useSetting('term.sense.cliHooks')
  const [hooks, setHooks] = useState<HookStateAnswer>()
  const settling = useRef<ReturnType<typeof setTimeout>>(undefined)

  const load = () => void callBridge('termSenseHookState').then((found) => found && setHooks(found))
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the panel opens
  useEffect(() => {
    load()
    return () => clearTimeout(settling.current)
  }, [])

  const { agents = [], lastEventAt = 0 } = hooks ?? {}
  const states = agents.map(({ cli, name, isInstalled }) => `${cli} ${name}${isInstalled ? '已安装' : '未安装'}`)
  const about = isOn
    ? [
        `接入 CLI 原生事件（${agents.map(({ cli }) => cli).join(' / ')}）`,
        `${states.join(' · ')}（新打开的终端生效）`,
        ...(lastEventAt ? [`最近事件 ${new Date(lastEventAt).toLocaleTimeString('zh-CN')}`] : []),
        '关掉后编程日报拿不到提问原文/完成总结/token，任务队列完成判定退回终端画面启发式',
      ].join('\n')
    : '已关闭：回到终端画面推导模式（总结/token 精度下降），已安装的钩子会被移除'
  return (
    <section className="line">
      <div className="grow">
        <Heading
          about={[
            '接入后，编程日报与任务队列拿到的是 CLI 原生事件（提问原文/完成总结/真实 token）。',
            '关掉则退回终端画面推导（总结/token 精度下降），已装的钩子会被移除。',
            '新打开的终端生效。',
          ]}
        >
          终端编码感知
        </Heading>
        <p className="hint">
          {isOn
            ? `${states.join(' · ')}（新打开的终端生效）`
            : '已关闭：退回终端画面推导（日报缺提问原文/完成总结/token）'}
        </p>
      </div>
      <button
        type="button"
        className="switch"
        role="switch"
        aria-checked={isOn}
        aria-label="接入 CLI 原生事件"
        title={about}
        onClick={() => {
          setIsOn(!isOn)
          clearTimeout(settling.current)
          settling.current = setTimeout(load, HOOKS_SETTLE_MS)
        }}
      />
    </section>
  )
}
