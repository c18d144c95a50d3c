import { DEFAULT_AGENT_COMMAND, SWITCHABLE_AGENTS } from '@kelvaron/shared'
import { type FormEvent, type KeyboardEvent, useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { callBridge } from '../base/bridge.ts'
import { readPageValue, writePageValue } from '../base/page-storage.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Dialog } from '../widgets/Dialog.tsx'
import { TextField } from '../widgets/TextField.tsx'
import type { PanelStore } from './panel-store.ts'

const FOLDER_KEY = 'kelvaron-term-new-cwd'
const AGENT_KEY = 'kelvaron-term-new-cli'

/** The agents that can be looked for on this machine. */
const CHOICES = SWITCHABLE_AGENTS.map(({ label, commands }) => ({ command: commands[0].cmd, label }))
const PLAIN_SHELL = 'shell'

/** The agents found on this machine; undefined while nobody knows. */
async function findAgents(): Promise<ReadonlySet<string> | undefined> {
  const runtimes = (await callBridge('cliProviderRuntimes'))?.runtimes
  if (!runtimes?.length) return undefined
  return new Set(runtimes.flatMap(({ command, installed }) => (installed ? [command] : [])))
}

/** Of the last check, so that a dialog opened again doesn't flicker. */
let lastFound: ReadonlySet<string> | undefined

interface NewTerminalDialogProps {
  readonly store: PanelStore
  readonly onClose: () => void
  /** Where agents are installed. */
  readonly onModels: () => void
}

export function NewTerminalDialog({ store, onClose, onModels }: NewTerminalDialogProps) {
  const formId = useId()
  const folderField = useRef<HTMLInputElement>(null)
  const [folder, setFolder] = useState(() => readPageValue(FOLDER_KEY) ?? '')
  const [installed, setInstalled] = useState(lastFound)
  const [wanted, setWanted] = useState(() => {
    const last = readPageValue(AGENT_KEY)?.split(' ')[0] ?? ''
    return CHOICES.some(({ command }) => command === last) ? last : DEFAULT_AGENT_COMMAND
  })
  const [isOpening, setIsOpening] = useState(false)
  const isMissing = (command: string) => installed !== undefined && !installed.has(command)
  const chosen = wanted !== PLAIN_SHELL && isMissing(wanted) ? '' : wanted

  useEffect(() => {
    void findAgents().then((found) => {
      lastFound = found
      setInstalled(found)
    })
  }, [])

  function changeFolder(path: string) {
    setFolder(path)
    writePageValue(FOLDER_KEY, path)
  }

  async function browse() {
    const answer = await callBridge('pickDirectory')
    if (!answer?.path) return
    changeFolder(answer.path)
    folderField.current?.focus() // there Enter opens the terminal, and on the button it would ask again
  }

  /** A folder that isn't there can be mended here: the dialog stays until the terminal stands. */
  async function launch(choice: string) {
    if (!choice || isOpening) return
    const isShell = choice === PLAIN_SHELL
    if (!isShell) writePageValue(AGENT_KEY, choice)
    setIsOpening(true)
    const sessionId = await (isShell ? store.openLocalTerminal(folder) : store.openCliTerminal(choice, folder))
    setIsOpening(false)
    if (!sessionId) return
    flushSync(onClose)
    // while the dialog was open, the terminal could not take the keyboard
    store.select(sessionId)
  }

  /** A click chooses. A double click starts it at once, and so does Enter. */
  const entry = (name: string) => ({
    size: 'l' as const,
    on: chosen === name,
    'aria-pressed': chosen === name,
    onClick: () => setWanted(name),
    onDoubleClick: () => void launch(name),
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key !== 'Enter') return
      event.preventDefault()
      void launch(name)
    },
  })

  return (
    <Dialog
      title="新建终端"
      width={440}
      locked={isOpening}
      onClose={onClose}
      footer={
        <>
          <Button size="l" disabled={isOpening} onClick={onClose}>
            取消
          </Button>
          <Button
            size="l"
            look="primary"
            type="submit"
            form={formId}
            title="启动选中的项（双击面板也可以）"
            busy={isOpening}
            disabled={!chosen}
          >
            开启
          </Button>
        </>
      }
    >
      <form
        id={formId}
        className="form"
        onSubmit={(event: FormEvent) => {
          event.preventDefault()
          void launch(chosen)
        }}
      >
        <TextField
          ref={folderField}
          label="工作路径"
          mono
          value={folder}
          placeholder="留空使用应用默认路径"
          onText={changeFolder}
          after={<IconButton size="l" icon="folder" label="浏览选择目录" onClick={() => void browse()} />}
        />
        <div>
          <span className="label">AI CLI</span>
          <div className="launch">
            {CHOICES.map(({ command, label }) => (
              <span
                key={command}
                title={
                  isMissing(command) ? `未检测到该 CLI 安装（${label}）` : `${command}（启动新会话）。双击直接开启`
                }
              >
                <Button icon="agent" disabled={isMissing(command)} {...entry(command)}>
                  {label}
                  <span className={classNames('dot', installed?.has(command) && 'dot--idle')} />
                </Button>
              </span>
            ))}
          </div>
          {CHOICES.every(({ command }) => isMissing(command)) ? (
            <p className="hint">
              这台电脑上还没有 AI CLI。
              <button type="button" className="link" onClick={onModels}>
                去「模型」安装
              </button>
            </p>
          ) : null}
        </div>
        <div>
          <span className="label">其它</span>
          <div className="launch">
            <Button icon="shell" title="开一个普通终端（不启动 AI CLI）。双击直接开启" {...entry(PLAIN_SHELL)}>
              普通终端
            </Button>
          </div>
        </div>
      </form>
    </Dialog>
  )
}
