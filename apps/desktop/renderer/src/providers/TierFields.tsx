import { splitModelDecl } from '@kelvaron/shared'
import { Fragment, useState } from 'react'
import { Icon } from '../widgets/Icon.tsx'
import { ContextWindowToggle } from './ContextWindowToggle.tsx'
import { CLAUDE_TIERS, type ClaudeTier, type EditorForm, type Tier } from './editor-form.ts'
import { ModelChoice } from './ModelChoice.tsx'

interface TierFieldsProps {
  readonly tiers: EditorForm['tiers']
  readonly defaultModel: string
  /** What the endpoint offers. */
  readonly names: readonly string[]
  readonly startsOpen: boolean
  readonly onChange: (tier: ClaudeTier, fields: Partial<Tier>) => void
}

/** Which model answers for each of those that Claude Code offers. */
export function TierFields({ tiers, defaultModel, names, startsOpen, onChange }: TierFieldsProps) {
  const [isOpen, setIsOpen] = useState(startsOpen)
  const [typed, setTyped] = useState<readonly ClaudeTier[]>([])
  const count = CLAUDE_TIERS.filter(({ key }) => tiers[key].model.trim() !== '').length
  return (
    <div>
      <button
        type="button"
        className="fold fold--form"
        aria-expanded={isOpen}
        title="Claude Code 的 /model 固定四档，这里给每档指定模型"
        onClick={() => setIsOpen(!isOpen)}
      >
        <Icon name={isOpen ? 'chevron-down' : 'chevron-right'} size={12} />
        分档映射（Opus / Sonnet / Haiku / Fable）
        <span className="dim">{count > 0 ? `· 已配置 ${count} 档` : '· 留空则四档都跟随默认模型'}</span>
      </button>
      {isOpen ? (
        <div className="tiers">
          <span className="label">角色</span>
          <span className="label">显示名称</span>
          <span className="label">实际请求模型</span>
          <span />
          {CLAUDE_TIERS.map(({ key, label }) => {
            const { model, name } = tiers[key]
            const { base, decl } = splitModelDecl(model)
            const isTyped = typed.includes(key)
            const isListed = names.length > 0 && !isTyped
            return (
              <Fragment key={key}>
                <span>{label}</span>
                <input
                  className="field"
                  aria-label={`${label} 显示名称`}
                  title="/model 里显示的名字；留空用模型名"
                  placeholder="同模型名"
                  value={name}
                  onChange={(event) => onChange(key, { name: event.target.value })}
                />
                <ModelChoice
                  aria-label={`${label} 实际请求模型`}
                  size="m"
                  names={names}
                  value={isListed ? base : model}
                  unlisted={model.trim() ? `当前：${model}（不在列表里）` : '跟随默认模型'}
                  placeholder={defaultModel.trim() || '跟随默认模型'}
                  isTyped={isTyped}
                  onTyped={() => setTyped([...typed, key])}
                  onChoose={(chosen) => onChange(key, { model: chosen + decl, name: chosen })}
                  onText={(text) => onChange(key, { model: text })}
                />
                <ContextWindowToggle value={model} onChange={(changed) => onChange(key, { model: changed })} />
              </Fragment>
            )
          })}
        </div>
      ) : null}
    </div>
  )
}
