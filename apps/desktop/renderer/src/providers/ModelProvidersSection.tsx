import './providers.css'
import { type CliKind, factsOf, type ProviderPublicView } from '@kelvaron/shared'
import { useRef, useState } from 'react'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Tabs } from '../widgets/Choice.tsx'
import { Empty, Notice, Spinner } from '../widgets/Feedback.tsx'
import { TitlebarTools, type ViewProps } from '../widgets/FrameView.tsx'
import { ModelSettings } from './ModelSettings.tsx'
import { ProviderEditorDialog } from './ProviderEditorDialog.tsx'
import { ProviderImportNews, ProviderSyncResultDialog } from './ProviderImportNews.tsx'
import { ProviderList } from './ProviderList.tsx'
import { CLI_TABS, labelOf } from './provider-rules.ts'
import { RestoreOfficialDialog } from './RestoreOfficialDialog.tsx'
import { ToolInstallHelp } from './ToolInstallHelp.tsx'
import { useProviders } from './use-providers.ts'

/** The model providers of every agent. The screen stays for the life of the page; other views only hide it. */
export function ModelProvidersSection({ active, onGoto }: Pick<ViewProps, 'active' | 'onGoto'>) {
  const providers = useProviders(active, () => onGoto('terminal'))
  const { store, state, actions } = providers
  const { cli, answer, runtimes } = state
  const label = labelOf(cli)
  const { note } = factsOf(cli).providers
  const obstacle = answer?.obstacles[cli]
  /** `new`, or the entry that is being changed. */
  const [edited, setEdited] = useState<ProviderPublicView | 'new'>()
  const [isRestoring, setIsRestoring] = useState(false)
  const [areSettingsOpen, setAreSettingsOpen] = useState(false)
  const [exported, setExported] = useState<readonly CliKind[]>([cli])
  const gear = useRef<HTMLButtonElement>(null)

  const runtime = runtimes?.runtimes.find((row) => row.cli === cli)
  const isGated = runtime?.installed === false
  const gateFor = (what: string) => (isGated ? `需要先安装 ${label} 的 AI CLI 才能${what}` : '')
  const entries = answer?.providers.filter((entry) => entry.cli === cli) ?? []

  return (
    <div className="sheet scroll">
      <TitlebarTools>
        <Tabs
          label="AI CLI"
          look="segment"
          value={cli}
          choices={CLI_TABS.map((tab) => ({ value: tab.key, label: tab.label }))}
          onChange={(chosen) => void actions.chooseTab(chosen)}
        />
        <span className="grow" />
        <span title={gateFor('添加供应商') || undefined}>
          <Button look="primary" icon="plus" disabled={!answer || isGated} onClick={() => setEdited('new')}>
            添加供应商
          </Button>
        </span>
        <IconButton
          ref={gear}
          icon="settings"
          label="模型设置：恢复官方配置 · 终端编码感知"
          aria-haspopup="dialog"
          aria-expanded={areSettingsOpen}
          on={areSettingsOpen}
          onClick={() => {
            store.hush()
            setAreSettingsOpen(!areSettingsOpen)
          }}
        />
      </TitlebarTools>
      <div className="page models">
        {answer && !answer.safeStorageAvailable ? (
          <Notice tone="busy" icon="alert">
            系统的密钥保护当前不可用，无法保存或读取 API Key。
          </Notice>
        ) : null}
        <ProviderImportNews providers={providers} answer={answer} />
        {runtimes ? <ToolInstallHelp providers={providers} runtimes={runtimes} runtime={runtime} /> : null}
        {note ? <Notice>{note}</Notice> : null}
        {obstacle ? (
          <Notice tone="busy" icon="alert">
            {obstacle}
          </Notice>
        ) : null}
        {!answer ? (
          <div className="empty">
            <Spinner label="正在读取供应商列表…" />
          </div>
        ) : entries.length > 0 ? (
          <ProviderList providers={providers} answer={answer} entries={entries} onEdit={setEdited} />
        ) : isGated ? null : (
          <Empty icon="model" title={`还没有 ${label} 供应商配置`}>
            <p>点右上「添加供应商」，可从预置模板（DeepSeek / 智谱 GLM / Kimi 等）开始。</p>
          </Empty>
        )}
      </div>
      {areSettingsOpen ? (
        <ModelSettings
          anchorRef={gear}
          providers={providers}
          gate={gateFor('恢复官方配置')}
          exported={exported}
          onExported={setExported}
          onRestore={() => {
            store.hush()
            setAreSettingsOpen(false)
            setIsRestoring(true)
          }}
          onClose={() => setAreSettingsOpen(false)}
        />
      ) : null}
      {edited && answer ? (
        <ProviderEditorDialog
          cli={cli}
          entry={edited === 'new' ? undefined : edited}
          data={answer}
          onClose={() => setEdited(undefined)}
          onSaved={(id, isConfigChanged) => {
            setEdited(undefined)
            void (edited === 'new' ? actions.added(id) : actions.saved(id, isConfigChanged))
          }}
        />
      ) : null}
      {isRestoring && answer ? (
        <RestoreOfficialDialog
          data={answer}
          onClose={() => setIsRestoring(false)}
          onRestored={(ok, text) => {
            store.say({ tone: ok ? 'good' : 'bad', text })
            void store.refresh()
          }}
        />
      ) : null}
      {state.synced ? (
        <ProviderSyncResultDialog result={state.synced} onClose={() => store.change({ synced: undefined })} />
      ) : null}
    </div>
  )
}
