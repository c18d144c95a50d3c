import { Button, IconButton } from '../widgets/Button.tsx'
import { Menu, MenuItem, useMenu } from '../widgets/Menu.tsx'
import { quickCommandsFor } from './quick-commands.ts'

interface QuickCommandsProps {
  readonly cliCmd: string
  readonly terminalName: string
  readonly disabled: boolean
  readonly onCommand: (command: string) => void
}

/** The commands that the terminal's agent understands, one press away. */
export function QuickCommands({ cliCmd, terminalName, disabled, onCommand }: QuickCommandsProps) {
  const { open, button, menu } = useMenu()
  const { title, items } = quickCommandsFor(cliCmd, terminalName)
  return (
    <>
      <Button
        size="s"
        look="quiet"
        icon="bolt"
        disabled={disabled}
        title="快捷命令（随当前终端的 CLI 切换键位）：点一下直接发送到终端执行"
        {...button}
      >
        快捷
      </Button>
      {open ? (
        <Menu label={title} {...menu}>
          <div className="commands__head">
            <span className="grow cut">{title}</span>
            <IconButton size="s" icon="chevron-down" label="收起" onClick={menu.onClose} />
          </div>
          <div className="commands">
            {items.map(({ cmd, desc }) => (
              <MenuItem
                key={cmd}
                note={desc}
                title={`${cmd} —— ${desc}（点一下直接在终端执行）`}
                onSelect={() => onCommand(cmd)}
              >
                <span className="mono">{cmd}</span>
              </MenuItem>
            ))}
          </div>
        </Menu>
      ) : null}
    </>
  )
}
