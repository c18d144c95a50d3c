import { splitModelDecl } from '@kelvaron/shared'
import { classNames } from '../widgets/class-names.ts'
import { withContextWindow } from './editor-form.ts'

interface ContextWindowToggleProps {
  /** The name of a model, with whatever is declared behind it. */
  readonly value: string
  readonly onChange: (value: string) => void
}

/** Declares that a model takes a million tokens. */
export function ContextWindowToggle({ value, onChange }: ContextWindowToggleProps) {
  const { base, decl } = splitModelDecl(value)
  const isOff = base === ''
  return (
    <label
      className={classNames('tick', isOff && 'is-off')}
      title={
        isOff
          ? '先填模型名，再勾 1M 声明百万上下文'
          : '声明百万上下文（写进模型名的 [1M] 后缀）；启用时 app 会一并写压缩上限 70 万做安全阀。不勾则按 200K 窗口压缩（最稳但上下文短）；其它声明可直接写进模型名'
      }
    >
      <input
        className="check"
        type="checkbox"
        checked={decl !== ''}
        disabled={isOff}
        onChange={(event) => onChange(withContextWindow(value, event.target.checked))}
      />
      1M
    </label>
  )
}
