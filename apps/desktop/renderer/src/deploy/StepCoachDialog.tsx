/*
 * Lets the user carry out one deployment step in a live terminal and turns what was typed there
 * into the step's commands. Entered lines go into a raw record, and from it an editable text is
 * extracted, at once or on request. What gets saved is parsed from the text, never taken from the
 * record, so the user's corrections count. The record and the text change together in one state
 * object, because a new command's effect depends on whether the text was edited and whether the
 * login is new.
 */
import type { DeployServer, DeployStep } from '@kelvaron/shared'
import { useState } from 'react'
import { Button } from '../widgets/Button.tsx'
import { CoachPage } from './CoachPage.tsx'
import { stepParamsToCommands } from './deploy-model.ts'
import { AT_LOGIN, isLost, placeAfter, type ShellPlace } from './remote-path.ts'
import type { StepCommands } from './step-commands.ts'
import { extractRehearsalCommands, stepCommandsToText, stepTextToCommands } from './step-text.ts'

interface StepCoachDialogProps {
  readonly step: DeployStep
  readonly server: DeployServer
  readonly onClose: () => void
  readonly onServerUpdate: (server: DeployServer) => void
  readonly onSave: (commands: StepCommands) => void
}

interface Notes {
  /** Every command, one a line. */
  readonly record: string
  /**
   * What the user sees and may edit. Editing it leaves the record as it was.
   */
  readonly text: string
  readonly isExtracted: boolean
  /** The user has written in the text: new commands are put below it. */
  readonly isEdited: boolean
  readonly shell: ShellPlace
  /** Nothing was done in this login yet: it starts in the home folder, wherever the one before it was. */
  readonly isNewLogin: boolean
  readonly message: string
}

/**
 * A reset returns to this, not to the step's saved commands. An emptied text therefore counts as
 * work to save if the step had commands.
 */
const NOTHING_YET: Notes = {
  record: '',
  text: '',
  isExtracted: false,
  isEdited: false,
  shell: AT_LOGIN,
  isNewLogin: false,
  message: '',
}

const EXAMPLE = `（连接上方终端演练，每敲一条命令这里实时生成流程；也可以直接手写）

# 进入工作目录（后续命令在此目录执行）
cd /app/data/service/kelvaron
# 执行脚本
sh restart.sh`

/** The user does a step on the server; what was done becomes the step's commands. */
export function StepCoachDialog({ step, server, onClose, onServerUpdate, onSave }: StepCoachDialogProps) {
  // Worked out once, on mount, as the baseline for hasWork. A later change of the step prop
  // replaces neither it nor the notes.
  const [opened] = useState(() => {
    const { commands, notes: words } = stepParamsToCommands(step)
    return stepCommandsToText(commands, words)
  })
  const [notes, setNotes] = useState<Notes>({ ...NOTHING_YET, text: opened })
  const [isAutomatic, setIsAutomatic] = useState(true)
  // The same result decides whether saving is possible and is what gets saved, so the two can't
  // disagree.
  const found = stepTextToCommands(notes.text)
  const count = found.commands.length
  // An empty record splits into one empty string, which the filter drops, so the count starts at
  // 0.
  const recorded = notes.record.split('\n').filter(Boolean).length

  // Rebuilds the text from the whole record. This discards hand edits and clears isEdited, so
  // later commands rebuild the text again and aren't appended to it.
  function extract() {
    // With nothing recorded the text stays as it is, and only the message changes.
    if (!notes.record.trim()) {
      const message = '演练记录为空——先在上方终端里跑命令（每敲一条回车，这里会记录一行）'
      setNotes({ ...notes, message })
      return
    }
    const { commands, notes: words } = extractRehearsalCommands(notes.record)
    const message = `已提炼 ${commands.length} 条命令`
    const text = stepCommandsToText(commands, words)
    setNotes({ ...notes, text, message, isEdited: false, isExtracted: true })
  }

  return (
    <CoachPage
      title={`设置步骤「${step.name}」`}
      about="在服务器上真实演练这一步 → AI 提炼成命令 → 确认回填"
      server={server}
      canSave={count > 0}
      hasWork={notes.text !== opened}
      onReset={() => setNotes(NOTHING_YET)}
      onSave={() => onSave(found)}
      onReconnect={() => setNotes((now) => ({ ...now, shell: AT_LOGIN, isNewLogin: now.record !== '' }))}
      onClose={onClose}
      onServerUpdate={onServerUpdate}
      onLine={(command) => setNotes((now) => withCommand(now, command, isAutomatic))}
    >
      <p className="line hint coach__state">
        <span className="num">已记录 {recorded} 行</span>
        {notes.shell.folder ? (
          <span className="cut">
            当前目录 <span className="mono">{notes.shell.folder}</span>
          </span>
        ) : null}
        {isLost(notes.shell) ? <span>还不知道当前在哪个目录——发布时可能落到别处，请用完整路径 cd 一次</span> : null}
        {isAutomatic ? (
          <span className="badge badge--line">回车实时提炼 · 开{notes.isEdited ? ' · 已手改（新行追加）' : ''}</span>
        ) : null}
      </p>
      <section className="coach__notes">
        <header className="group__head">
          <h2>AI 提炼</h2>
          <span className="cut grow">cd/ls 等导航噪音自动剔除，每条命令上方带注释；可直接修改</span>
          <label className="coach__tick" title="勾选后：每敲完一条命令（回车）立即提炼追加进来">
            <input
              className="check"
              type="checkbox"
              checked={isAutomatic}
              onChange={(event) => setIsAutomatic(event.target.checked)}
            />
            回车自动提炼
          </label>
          <Button size="s" icon="wand" onClick={extract}>
            提炼演练命令
          </Button>
        </header>
        <textarea
          className="field mono"
          spellCheck={false}
          aria-label="AI 提炼"
          placeholder={EXAMPLE}
          value={notes.text}
          onChange={(event) =>
            setNotes({ ...notes, text: event.target.value, isEdited: true, isExtracted: true, message: '' })
          }
        />
      </section>
      <footer className="hint num" aria-live="polite">
        已提炼 {count} 条命令
        {notes.message
          ? ` · ${notes.message}`
          : notes.record && !notes.isExtracted
            ? ' · 演练记录未提炼，点上方「提炼演练命令」或勾选自动提炼'
            : ''}
      </footer>
    </CoachPage>
  )
}

/**
 * Adds one entered command to the record and, if automatic extraction is on, to the text. Before
 * any edit the text is made anew from the record, which also replaces the commands the dialog was
 * opened with.
 */
function withCommand(notes: Notes, entered: string, isAutomatic: boolean): Notes {
  // The record reads as one continuous session, so a bare cd marks the return to the home folder.
  // After "cd /app" and a reconnect, entering "sh a.sh" adds "cd" and "sh a.sh"; without the cd
  // the script would seem to run in /app.
  const command = notes.isNewLogin ? `cd\n${entered}` : entered
  const record = notes.record ? `${notes.record}\n${command}` : command
  // The place follows from the entered line alone, since reconnecting has already set the shell
  // back to AT_LOGIN.
  const now = { ...notes, record, shell: placeAfter(notes.shell, entered), isNewLogin: false }
  if (!isAutomatic) return now
  // Once edited, the text can't be rebuilt without losing the edits, so just the new command is
  // extracted. Otherwise the full record is used, so that earlier cd lines are taken into account.
  const found = extractRehearsalCommands(notes.isEdited ? command : record)
  const text = stepCommandsToText(found.commands, found.notes)
  if (!notes.isEdited) return { ...now, text, isExtracted: true }
  // A command may yield nothing to note; the edited text then gets no blank line for it.
  if (!text) return now
  return { ...now, text: notes.text.trim() ? `${notes.text}\n${text}` : text, isExtracted: true }
}
