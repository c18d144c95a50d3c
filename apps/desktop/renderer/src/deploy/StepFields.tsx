/*
 * Draws the form inside a step card of the deployment editor, chosen by the step's kind. The
 * fields hold no state of their own: values are read from the step or the form, and changes go
 * back through the tools as functions on the form, to return as new props. Steps with parameters
 * get named fields and mostly a preview of the commands made from them, while steps without
 * parameters are edited as plain command text. Folder picking, rehearsals and restart suggestions
 * are requested through the same tools and carried out elsewhere.
 */
import { type DeployServer, type DeployStep, type DeployStepParams, homeOf } from '@kelvaron/shared'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Segment } from '../widgets/Choice.tsx'
import { Select } from '../widgets/SelectField.tsx'
import { splitBackupFiles } from './backup-card.ts'
import { stepParamsToCommands } from './deploy-model.ts'
import { CommandPreview, FormField, NumberField, PathField, TextArea } from './EditorBlocks.tsx'
import { lastPart } from './remote-path.ts'
import { stepCommandsToText } from './step-text.ts'
import { holdsLiveFolder } from './target-check.ts'
import {
  backupNoteOf,
  boundBuild,
  changeParams,
  DEFAULT_WAIT_SEC,
  type EditorForm,
  isStepComplete,
  typeCommands,
  unverified,
} from './target-editor-state.ts'

/** The fields of cards that hold a folder of the server. */
export type FolderField = 'dest' | 'root' | 'srcDir' | 'backupRoot' | 'dir'

/**
 * One object serves the whole editor, so the restart cards share the busy mark and the message.
 */
export interface RestartSuggestion {
  readonly isRunning: boolean
  /** What came of the last one. */
  readonly message: string
  readonly suggest: (step: DeployStep) => void
}

/** What the cards of the editor can have done for them. */
export interface CardTools {
  readonly form: EditorForm
  /**
   * Takes a function, not a finished form, so that changes made in quick succession build on each
   * other and don't overwrite one another.
   */
  readonly change: (change: (form: EditorForm) => EditorForm) => void
  /** None: its folders can't be looked at, and nothing can be tried out. */
  readonly server: DeployServer | undefined
  readonly deployDir: string
  /**
   * The field says which parameter the chosen folder is meant for, since a backup card has two.
   */
  readonly pickFolder: (stepId: string, field: FolderField) => void
  readonly rehearse: (stepId: string) => void
  readonly rehearseUpload: (stepId: string) => void
  readonly suggestion: RestartSuggestion
}

interface StepFieldsProps {
  readonly step: DeployStep
  readonly tools: CardTools
}

/** The form of one step card. */
export function StepFields({ step, tools }: StepFieldsProps) {
  // Without parameters there are no named fields to fill, so the commands themselves are the form,
  // whatever the kind. A custom step is edited this way even if it has parameters.
  if (!step.params || step.kind === 'custom') return <CommandsField step={step} tools={tools} />
  switch (step.kind) {
    case 'upload':
      return <UploadFields step={step} tools={tools} />
    case 'backup':
      return <BackupFields step={step} tools={tools} />
    case 'gc':
      return <CleanUpFields step={step} tools={tools} />
    case 'update':
    case 'restart':
      return <WorkFields step={step} tools={tools} />
    case 'health':
      return <HealthFields step={step} tools={tools} />
  }
}

/** Changes some of the card's parameters. */
function changing({ step, tools }: StepFieldsProps) {
  // Callers give only the parameters that change. They are applied by step id to the current form,
  // not to the step this card was drawn from.
  return (params: DeployStepParams) => tools.change((form) => changeParams(form, step.id, params))
}

interface FolderFieldProps extends StepFieldsProps {
  /**
   * Names both the parameter that is shown and the target of the folder picker.
   */
  readonly field: FolderField
  readonly label: string
  readonly note?: string
  readonly placeholder: string
  readonly isWide?: boolean
}

/**
 * A path field tied to one parameter: with field 'root', typing /data/backup changes { root:
 * '/data/backup' }. The path can be typed without a server, but browsing needs one, so the button
 * is then disabled and its label says why.
 */
function ServerFolder({ step, tools, field, ...rest }: FolderFieldProps) {
  const { server } = tools
  return (
    <PathField
      {...rest}
      value={step.params?.[field] ?? ''}
      onText={(text) => changing({ step, tools })({ [field]: text })}
    >
      <IconButton
        size="s"
        icon="folder"
        label={server ? '浏览服务器目录' : '先选服务器'}
        disabled={!server}
        onClick={() => tools.pickFolder(step.id, field)}
      />
    </PathField>
  )
}

/**
 * The text is derived from the parameters on each render and never stored, so it follows each
 * keystroke. Callers decide when enough is filled in for it to make sense.
 */
function Preview({ step, isShown }: { readonly step: DeployStep; readonly isShown: boolean }) {
  const { commands, notes } = stepParamsToCommands(step)
  return isShown ? <CommandPreview text={stepCommandsToText(commands, notes)} /> : null
}

/**
 * The chosen build is kept on the form as uploadBind, not among the step's parameters. The choice
 * is therefore written directly and passed through unverified, while the target path goes the
 * usual way by step id.
 */
function UploadFields({ step, tools }: StepFieldsProps) {
  // The select shows what boundBuild resolves, not the raw uploadBind. With no builds it has no
  // choices, and its placeholder asks for a build card first.
  const { builds } = tools.form
  return (
    <>
      <FormField label="选择本地编译" note="下拉选择用哪张编译卡的成果">
        {(id) => (
          <Select
            id={id}
            value={boundBuild(tools.form)?.id ?? ''}
            placeholder={builds.length > 0 ? '选择本地编译' : '先添加「本地编译」卡片'}
            choices={builds.map((build) => ({
              value: build.id,
              label: `${build.name} · ${lastPart(build.dir) || '未选目录'}`,
            }))}
            onChange={(uploadBind) => tools.change((form) => unverified({ ...form, uploadBind }))}
          />
        )}
      </FormField>
      <PathField
        label="上传目标"
        note="编译成果要放到/覆盖的服务器位置（可选具体文件）"
        value={step.params?.dest ?? ''}
        placeholder="/data/app"
        onText={(dest) => changing({ step, tools })({ dest })}
      >
        {tools.server ? (
          <>
            <IconButton
              size="s"
              icon="folder"
              label="浏览服务器目录"
              title="浏览服务器目录（目录制品选目录；jar 等文件制品可选具体文件）"
              onClick={() => tools.pickFolder(step.id, 'dest')}
            />
            <IconButton
              size="s"
              icon="shell"
              label="模仿选定"
              title="模仿选定：连上服务器 cd 到目标目录"
              onClick={() => tools.rehearseUpload(step.id)}
            />
          </>
        ) : null}
      </PathField>
    </>
  )
}

/**
 * The two folders and the note make up the usual form. A card whose scope is 'files' also lists
 * those files and offers a switch to the whole folder; that switch changes the scope and passes no
 * other parameter.
 */
function BackupFields({ step, tools }: StepFieldsProps) {
  // The fallback satisfies the type: StepFields sends cards without parameters to the command
  // text.
  const params = step.params ?? {}
  const change = changing({ step, tools })
  return (
    <>
      <ServerFolder
        step={step}
        tools={tools}
        field="srcDir"
        label="目标目录"
        note="要备份哪个目录（部署所在目录）"
        placeholder="/data/app"
      />
      <ServerFolder
        step={step}
        tools={tools}
        field="backupRoot"
        label="备份目录"
        note="备份到哪个目录（历史版本都在它下面）"
        placeholder="/data/backup"
      />
      <FormField label="备份说明" note="方式/前缀/备注写在这里，AI 执行时会理解" isWide>
        {(id) => (
          <TextArea
            id={id}
            rows={2}
            value={backupNoteOf(params)}
            placeholder="复制备份，备份前缀：bak，其它备注：保留可回滚"
            onText={(note) => change({ note })}
          />
        )}
      </FormField>
      {params.scope === 'files' ? (
        <p className="line hint is-wide">
          这张卡片来自老配置：按指定文件备份（{splitBackupFiles(params.files ?? '').join('、') || '见命令预览'}）。
          <Button size="s" onClick={() => change({ scope: 'all' })}>
            改为整目录备份
          </Button>
        </p>
      ) : null}
      <Preview step={step} isShown={isStepComplete(step)} />
    </>
  )
}

/**
 * The literal types let the chosen value go straight into the mode parameter.
 */
const CLEAN_UP_MODES = [
  { value: 'count', label: '按数量' },
  { value: 'days', label: '按时间' },
] as const

/**
 * Shows one number field for two parameters. Count and days are stored separately, so changing the
 * mode to 'days' and back to 'count' brings the earlier count back. The field is keyed by mode and
 * so starts afresh on a switch, without carrying over a half-typed number. A root that is filled
 * in but leaves the step incomplete gets a warning, and so does one that contains the deployment
 * folder; a blank root gets neither a warning for incompleteness nor a preview.
 */
function CleanUpFields({ step, tools }: StepFieldsProps) {
  // The defaults 5 and 30 are for display. Drawing the card doesn't write them to the form; a
  // number is stored when the field reports one.
  const { root = '', mode, count = 5, days = 30 } = step.params ?? {}
  const change = changing({ step, tools })
  // An unset mode is treated as cleaning by count.
  const isByTime = mode === 'days'
  return (
    <>
      <ServerFolder step={step} tools={tools} field="root" label="历史版本清单根目录" placeholder="/data/backup" />
      <div className="form__pair">
        <div>
          <span className="label">清理方式</span>
          <Segment
            label="清理方式"
            value={isByTime ? 'days' : 'count'}
            choices={CLEAN_UP_MODES}
            onChange={(chosen) => change({ mode: chosen })}
          />
        </div>
        <NumberField
          key={mode}
          label={isByTime ? '清理天数' : '保留版本数'}
          value={isByTime ? days : count}
          min={1}
          usual={1}
          onNumber={(value) => change({ [isByTime ? 'days' : 'count']: value })}
        />
      </div>
      {root.trim() && !isStepComplete(step) ? (
        <p className="hint hint--bad is-wide">根目录和主目录本身不能清理，请选只放历史版本的目录</p>
      ) : null}
      {holdsLiveFolder(tools.form, step, tools.deployDir, homeOf(tools.server)) ? (
        <p className="hint hint--bad is-wide">这个目录包含部署目录，发布时会跳过清理，请选只放历史版本的目录</p>
      ) : null}
      <Preview step={step} isShown={root.trim() !== ''} />
    </>
  )
}

/**
 * Serves both update and restart cards. A restart card also has the suggestion button, the waiting
 * time and the suggestion's message. An update card mainly sets the working folder and shows the
 * command field only while there is command text, so clearing that text takes the field away.
 */
function WorkFields({ step, tools }: StepFieldsProps) {
  // DEFAULT_WAIT_SEC stands in both here and as the field's usual value, so an unset time and a
  // reset one look alike. The field is given a range of 30 to 1800 seconds.
  const { cmdsText = '', waitSec = DEFAULT_WAIT_SEC } = step.params ?? {}
  const change = changing({ step, tools })
  const isRestart = step.kind === 'restart'
  const { suggestion, server } = tools
  return (
    <>
      <ServerFolder
        step={step}
        tools={tools}
        field="dir"
        label="工作目录"
        note={isRestart ? '命令在此目录执行' : '部署所在目录（发布时的工作目录锚点）'}
        placeholder="/data/app"
        isWide
      />
      {isRestart || cmdsText.trim() ? (
        <FormField
          label={isRestart ? '启动命令' : '执行命令'}
          isWide
          action={
            isRestart ? (
              <Button
                size="s"
                look="quiet"
                icon="wand"
                busy={suggestion.isRunning}
                disabled={!server}
                title={
                  server ? 'AI 生成重启命令：读取该目录内容，按部署形态推断重启方式' : '先在「基础信息」选择服务器'
                }
                onClick={() => suggestion.suggest(step)}
              >
                AI生成
              </Button>
            ) : undefined
          }
        >
          {(id) => (
            <TextArea
              id={id}
              className="mono"
              rows={3}
              value={cmdsText}
              placeholder="sh restart.sh 或 docker restart nginx 或 systemctl restart myapp"
              onText={(text) => change({ cmdsText: text })}
            />
          )}
        </FormField>
      ) : null}
      {isRestart ? (
        <NumberField
          label="启动等待"
          note="大服务启动慢可调大（秒，默认 600）"
          value={waitSec}
          min={30}
          max={1800}
          usual={DEFAULT_WAIT_SEC}
          onNumber={(value) => change({ waitSec: value })}
        />
      ) : null}
      {isRestart && suggestion.message ? <output className="hint is-wide">{suggestion.message}</output> : null}
      <Preview step={step} isShown={isStepComplete(step)} />
    </>
  )
}

/**
 * The address alone brings up the preview; the expected result may stay empty. That result is free
 * text, so several expectations can be written on separate lines.
 */
function HealthFields({ step, tools }: StepFieldsProps) {
  const { url = '', expect = '' } = step.params ?? {}
  const change = changing({ step, tools })
  return (
    <>
      <PathField
        label="检查链接"
        note="服务的健康接口或首页"
        isWide
        value={url}
        placeholder="http://127.0.0.1:8080/api/health"
        onText={(text) => change({ url: text })}
      />
      <FormField label="预期结果" note="给 AI 判读（如 ok:true / HTTP 200 / code:0）" isWide>
        {(id) => (
          <TextArea
            id={id}
            rows={2}
            value={expect}
            placeholder={'返回包含 ok:true\nHTTP 200'}
            onText={(text) => change({ expect: text })}
          />
        )}
      </FormField>
      <Preview step={step} isShown={url.trim() !== ''} />
    </>
  )
}

/**
 * Edits a step as text, with one command a line and notes after #. The hint about running appears
 * once the step holds at least one command, not as soon as something is typed.
 */
function CommandsField({ step, tools }: StepFieldsProps) {
  // The text as typed goes before the one made from the commands, so spacing and half-finished
  // lines aren't rewritten under the cursor. The ?? matters: a field that was emptied holds '' and
  // stays empty, where || would bring the old commands back.
  const text = tools.form.typed[step.id] ?? stepCommandsToText(step.commands, step.notes)
  return (
    <div className="is-wide">
      <TextArea
        className="mono"
        aria-label={`「${step.name}」的命令`}
        rows={Math.max(3, text.split('\n').length)}
        value={text}
        placeholder={
          '直接写这一步要执行的命令（一行一条，# 开头是说明）。\n也可以点上方「模仿命令」亲自跑一遍，AI 替你记录。'
        }
        onText={(typed) => tools.change((form) => typeCommands(form, step.id, typed))}
      />
      {step.commands.length > 0 ? (
        <p className="hint">执行时每条命令上方会先打出 # 说明；失败会停下问你，修正成功后自动回写。</p>
      ) : null}
    </div>
  )
}
