import { ChoiceCards } from '../widgets/Choice.tsx'

interface LevelFieldProps {
  /** The update is forced. */
  readonly value: boolean
  readonly onChange: (force: boolean) => void
}

export function LevelField({ value, onChange }: LevelFieldProps) {
  return (
    <div>
      <p className="label">更新级别</p>
      <ChoiceCards
        label="更新级别"
        value={value ? 'forced' : 'advised'}
        choices={[
          { value: 'advised', label: '建议更新', about: '用户可跳过或稍后更新' },
          { value: 'forced', label: '强制更新', icon: 'alert', about: '必须更新后才能继续使用' },
        ]}
        onChange={(level) => onChange(level === 'forced')}
      />
    </div>
  )
}
