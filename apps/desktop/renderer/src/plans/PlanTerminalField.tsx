import { callBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon } from '../widgets/Icon.tsx'
import { Select, SelectBox, SelectItem } from '../widgets/SelectField.tsx'
import { hasContent } from './block-content.ts'
import { CLI_LAUNCH_OPTIONS, cliLabelOf, launchOptionOf } from './cli-launch-options.ts'
import type { PlanEditing } from './plan-editing.ts'
import { type PlanForm, type PresetChoice, withChoice, withMode } from './plan-form.ts'

export const DEFAULT_FOLDER = '（默认目录）'

const MODES = [
  { value: 'presets', label: '从预设会话选' },
  { value: 'custom', label: '自定义' },
] as const

interface PlanTerminalFieldProps {
  readonly editing: PlanEditing
  readonly form: PlanForm
  readonly choices: readonly PresetChoice[]
}

/** Which agent works on the plan, and where. */
export function PlanTerminalField({ editing, form, choices }: PlanTerminalFieldProps) {
  return (
    <div className="where">
      <div className="label label--line">
        <span title="AI CLI 命令 + 任务运行的目录">执行终端</span>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as one line of buttons */}
        <div className="seg seg--s" role="group" aria-label="执行终端">
          {MODES.map(({ value, label }) => {
            const isMissing = value === 'presets' && choices.length === 0
            return (
              <button
                key={value}
                type="button"
                aria-pressed={form.srcMode === value}
                disabled={isMissing}
                title={isMissing ? '没有配置 CLI 类型的预设会话' : undefined}
                onClick={() => editing.change((now) => (now.srcMode === value ? now : withMode(now, value, choices)))}
              >
                {label}
              </button>
            )
          })}
        </div>
      </div>
      {form.srcMode === 'presets' ? (
        <PresetPicker
          picked={choices.find(({ id }) => id === form.pickedPreset)}
          choices={choices}
          onPick={(choice) => editing.change((now) => withChoice(now, choice))}
        />
      ) : (
        <CustomTerminal form={form} onChange={(change) => editing.change(change)} />
      )}
    </div>
  )
}

interface PresetPickerProps {
  readonly picked: PresetChoice | undefined
  readonly choices: readonly PresetChoice[]
  readonly onPick: (choice: PresetChoice) => void
}

function PresetPicker({ picked, choices, onPick }: PresetPickerProps) {
  const groups = Map.groupBy(choices, ({ group }) => group)
  return (
    <SelectBox
      title="选择预设会话"
      shown={
        picked ? (
          <span className="terminal">
            <span className="badge">{cliLabelOf(picked.cmd)}</span>
            <span className="cut">{picked.name}</span>
            <span className="mono cut">{picked.cwd || DEFAULT_FOLDER}</span>
          </span>
        ) : (
          <span className="dim">选择预设会话…</span>
        )
      }
    >
      {(choose) => (
        <>
          {choices.length === 0 ? (
            <p className="menu__head">没有 CLI 类型的预设会话 —— 去「编程 › 会话」添加，或选「自定义」</p>
          ) : null}
          {[...groups].map(([group, members]) => (
            // biome-ignore lint/a11y/useSemanticElements: there is no such element for a list of buttons
            <div key={group} role="group" aria-label={group}>
              <p className="menu__head">{group}</p>
              {members.map((choice) => (
                <SelectItem
                  key={choice.id}
                  chosen={choice.id === picked?.id}
                  onChoose={() => choose(() => onPick(choice))}
                >
                  <span className="terminal">
                    <Icon name="agent" size={14} />
                    <span className="cut">{choice.name}</span>
                    <span className="mono cut">{choice.cmd}</span>
                    <span className="mono cut">{choice.cwd || DEFAULT_FOLDER}</span>
                  </span>
                </SelectItem>
              ))}
            </div>
          ))}
        </>
      )}
    </SelectBox>
  )
}

interface CustomTerminalProps {
  readonly form: PlanForm
  readonly onChange: (change: Partial<PlanForm>) => void
}

function CustomTerminal({ form: { cliCmd, cwd, tasks }, onChange }: CustomTerminalProps) {
  const isMissing = !cwd.trim()
  const kind = launchOptionOf(cliCmd)
  const commands = kind.commands.map(({ cmd, desc }) => ({ value: cmd as string, label: `${cmd}（${desc}）` }))
  const isKnown = commands.some(({ value }) => value === cliCmd)

  async function browse() {
    const answer = await callBridge('pickDirectory')
    if (answer?.path) onChange({ cwd: answer.path })
  }

  return (
    <>
      <div className="form__pair">
        <Select
          aria-label="AI CLI"
          value={kind.key}
          choices={CLI_LAUNCH_OPTIONS.map(({ key, label }) => ({ value: key, label }))}
          onChange={(key) => {
            const chosen = CLI_LAUNCH_OPTIONS.find((option) => option.key === key)
            if (chosen?.commands[0]) onChange({ cliCmd: chosen.commands[0].cmd })
          }}
        />
        <Select
          aria-label="命令"
          mono
          value={cliCmd}
          choices={isKnown || !cliCmd ? commands : [...commands, { value: cliCmd, label: `${cliCmd}（自定义）` }]}
          onChange={(cmd) => onChange({ cliCmd: cmd })}
        />
      </div>
      <div className="line">
        <input
          // an empty form isn't wrong yet
          className={classNames('field field--l mono', isMissing && tasks.some(hasContent) && 'is-bad')}
          aria-label="执行目录"
          aria-invalid={isMissing}
          title="任务在这里运行：CLI 的工作目录。选预设会话会自动带出它的目录"
          placeholder="执行目录（任务会在这个目录下运行）"
          value={cwd}
          onChange={({ currentTarget }) => onChange({ cwd: currentTarget.value })}
        />
        <Button size="l" icon="folder" onClick={() => void browse()}>
          选择
        </Button>
      </div>
    </>
  )
}
