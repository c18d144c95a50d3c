import type { BuildCmdOption, DeployStep, ProjectProfile } from '@kelvaron/shared'
import { type ComponentProps, type ReactNode, useId, useRef, useState } from 'react'
import { IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { FloatingMenu } from '../widgets/FloatingMenu.tsx'
import { Icon, type IconName } from '../widgets/Icon.tsx'
import { useOutsidePress } from '../widgets/layers.ts'
import { SelectItem } from '../widgets/SelectField.tsx'
import { wholeNumber } from './target-editor-state.ts'

export const STEP_ICONS: Readonly<Record<DeployStep['kind'] | 'build', IconName>> = {
  build: 'laptop',
  backup: 'archive',
  upload: 'upload',
  update: 'refresh',
  restart: 'power',
  health: 'pulse',
  gc: 'hourglass',
  custom: 'shell',
}

interface FormFieldProps {
  readonly label: string
  /** Quiet words behind the label. */
  readonly note?: string
  /** As wide as the whole form. */
  readonly isWide?: boolean
  /** A button at the end of the label's line. */
  readonly action?: ReactNode
  /** Draws the control, which takes this id. */
  readonly children: (id: string) => ReactNode
}

export function FormField({ label, note, isWide, action, children }: FormFieldProps) {
  const id = useId()
  return (
    <div className={isWide ? 'is-wide' : undefined}>
      <div className={classNames('label', action ? 'label--line' : false)}>
        <label htmlFor={id}>
          {label} {note ? <small>{note}</small> : null}
        </label>
        {action}
      </div>
      {children(id)}
    </div>
  )
}

type PathFieldProps = Omit<FormFieldProps, 'children' | 'action'> & {
  readonly value: string
  readonly placeholder?: string
  readonly onText: (text: string) => void
  /** Buttons in the field that fill it. */
  readonly children?: ReactNode
}

/** A path that can be typed, or filled in by the buttons in its field. */
export function PathField({ value, placeholder, onText, children, ...field }: PathFieldProps) {
  return (
    <FormField {...field}>
      {(id) => (
        <div className="fieldbox">
          <input
            id={id}
            className="mono"
            spellCheck={false}
            value={value}
            placeholder={placeholder}
            onChange={(event) => onText(event.target.value)}
          />
          {children}
        </div>
      )}
    </FormField>
  )
}

type TextAreaProps = Omit<ComponentProps<'textarea'>, 'onChange'> & { readonly onText: (text: string) => void }

export function TextArea({ onText, className, ...rest }: TextAreaProps) {
  return (
    <textarea
      spellCheck={false}
      {...rest}
      className={classNames('field', className)}
      onChange={(event) => onText(event.target.value)}
    />
  )
}

interface NumberFieldProps {
  readonly label: string
  readonly note?: string
  readonly value: number
  readonly min: number
  readonly max?: number
  /** For an empty field. */
  readonly usual: number
  readonly onNumber: (value: number) => void
}

/** Takes the number when the user is done with it: half of it would be corrected while it is typed. */
export function NumberField({ label, note, value, min, max, usual, onNumber }: NumberFieldProps) {
  return (
    <FormField label={label} note={note}>
      {(id) => (
        <input
          key={value}
          id={id}
          className="field field--l mono"
          type="number"
          min={min}
          max={max}
          defaultValue={value}
          onBlur={({ target }) => {
            const taken = wholeNumber(target.value, usual, min, max)
            target.value = String(taken)
            if (taken !== value) onNumber(taken)
          }}
        />
      )}
    </FormField>
  )
}

interface CommandComboProps {
  readonly id?: string
  readonly value: string
  readonly options: readonly Partial<BuildCmdOption>[]
  /** Listed below the options, under a heading of their own. */
  readonly scripts?: readonly BuildCmdOption[]
  readonly placeholder: string
  /** For names instead of commands. */
  readonly isPlain?: boolean
  readonly chevronTitle?: string
  readonly onText: (text: string) => void
}

/** Free text with suggestions. */
export function CommandCombo(props: CommandComboProps) {
  const { id, value, options, scripts = [], placeholder, isPlain, onText } = props
  const box = useRef<HTMLDivElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const close = () => setIsOpen(false)
  useOutsidePress(isOpen, [box], close)
  const count = options.length + scripts.length
  const chevronTitle =
    props.chevronTitle ??
    (count > 0
      ? `从项目分析出的编译命令或项目脚本里选（共 ${count} 条，也可以直接输入）`
      : '还没分析出候选：先填「本地项目目录」')
  const entry = ({ cmd = '', note }: Partial<BuildCmdOption>) => (
    <SelectItem
      key={cmd}
      chosen={cmd === value}
      note={note}
      onChoose={() => {
        close()
        onText(cmd)
      }}
    >
      <span className={isPlain ? undefined : 'mono'}>{cmd}</span>
    </SelectItem>
  )
  return (
    <div className="fieldbox" ref={box}>
      <input
        id={id}
        className={isPlain ? undefined : 'mono'}
        spellCheck={false}
        value={value}
        placeholder={placeholder}
        onChange={(event) => onText(event.target.value)}
        onFocus={() => {
          if (!value.trim() && count > 0) setIsOpen(true)
        }}
      />
      <IconButton
        size="s"
        icon={isOpen ? 'chevron-up' : 'chevron-down'}
        label={chevronTitle}
        aria-expanded={isOpen}
        disabled={count === 0}
        onClick={() => setIsOpen(!isOpen)}
      />
      <FloatingMenu anchorRef={box} open={isOpen && count > 0} onRequestClose={close}>
        {options.map(entry)}
        {scripts.length > 0 ? (
          <>
            {options.length > 0 ? <hr /> : null}
            <p className="menu__head">项目里的脚本文件</p>
            {scripts.map(entry)}
          </>
        ) : null}
      </FloatingMenu>
    </div>
  )
}

interface BuildCommandComboProps {
  readonly id: string
  readonly profile: ProjectProfile | undefined
  readonly value: string
  readonly onText: (text: string) => void
}

/** The command that builds a project, with what was found in its folder. */
export function BuildCommandCombo({ profile, ...rest }: BuildCommandComboProps) {
  return (
    <CommandCombo
      {...rest}
      options={profile?.buildCmdOptions ?? []}
      scripts={profile?.scriptOptions ?? []}
      placeholder={profile?.buildCmd || 'build.bat（留空=不编译，直接收集现有产物）'}
    />
  )
}

/** The commands that a card will run, note lines included. */
export function CommandPreview({ text }: { readonly text: string }) {
  const [isOpen, setIsOpen] = useState(false)
  if (!text.trim()) return null
  const count = text.split('\n').filter((line) => line.trim() && !line.trim().startsWith('#')).length
  return (
    <div className="willrun">
      <button
        type="button"
        className="willrun__head"
        aria-expanded={isOpen}
        title={isOpen ? '收起命令预览' : '展开查看这一步实际会执行的命令'}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Icon name={isOpen ? 'chevron-down' : 'chevron-right'} size={12} />
        执行预览
        <span className="hint">
          {count} 条命令 · 点击{isOpen ? '收起' : '展开'}
        </span>
      </button>
      {isOpen ? (
        <div className="log">
          {text.split('\n').map((line, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a text have nothing but their place
            <div key={at} className={line.startsWith('#') ? 'dim' : undefined}>
              {line}
            </div>
          ))}
        </div>
      ) : null}
    </div>
  )
}
