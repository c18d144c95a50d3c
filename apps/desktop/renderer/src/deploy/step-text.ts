import { shellWord } from '@kelvaron/shared'
import { commandsIn } from '@kelvaron/shared/command-line'
import { UNPACKS, WORK_FOLDER_NOTE } from './cards.ts'
import { AT_LOGIN, placeAfter } from './remote-path.ts'
import type { StepCommands } from './step-commands.ts'

/** Each command under its note. */
export function stepCommandsToText(commands: readonly string[], notes: readonly string[]): string {
  return commands
    .map((command, index) => {
      // a second line of a note would be read back as a command
      const note = notes[index]?.trim().replace(/\s*[\r\n]\s*/g, '；')
      return note ? `# ${note}\n${command}` : command
    })
    .join('\n')
}

export function stepTextToCommands(text: string): StepCommands {
  const written: StepCommands = { commands: [], notes: [] }
  let note = ''
  for (const line of text.split('\n').map((written) => written.trim())) {
    if (line.startsWith('#')) {
      note = line.replace(/^#+\s*/, '')
    } else if (line) {
      written.commands.push(line)
      written.notes.push(note)
      note = ''
    }
  }
  return written
}

/** The first that matches one of a line's commands says what the line is for. */
const NOTES: readonly (readonly [RegExp, string])[] = [
  [/^(?:ba)?sh\s|^\S*\.sh\b/, '执行脚本'],
  [/^systemctl\s+stop/, '停止服务，避免更新时文件被占用'],
  [/^systemctl\s+(?:re)?start/, '重启服务，加载新版本'],
  [/^pm2\s+(?:restart|start|reload)/, '重启 Node 进程（pm2）'],
  [/^docker\s+compose\s.*\bup\b/, '重建并启动容器'],
  [/^git\s+pull/, '拉取最新代码'],
  [/^\S*(?:mvnw?|gradlew?)\b/, '构建 Java 制品'],
  [/^(?:p?npm|yarn)\s+(?:run\s+)?build/, '构建前端制品'],
  [/^ln\s+-s/, '切换软链指向新版本（回滚 = 切回）'],
  [/^cp\s.*(?:releases|backup|bak)/, '复制备份当前版本'],
  [/^cp\s/, '复制文件到发布目录'],
  [/^mv\s/, '移动文件（更新/归位）'],
  [/^rsync\s/, '同步文件到目标目录'],
  [UNPACKS, '解压制品'],
  [/^(?:tar|zip)\s/, '打包文件'],
  [/^mkdir\s/, '创建目录'],
  [/^(?:curl|wget)\s/, '健康检查：确认服务正常响应'],
  [/\bnginx\s+-s\s+reload/, '重载 Nginx 配置'],
  [/^rm\s/, '删除文件（清理旧日志/旧版本）'],
  [/^(?:ls|ll)\b/, '查看目录内容（人工确认用，可删）'],
  [/^pwd\b/, '显示当前目录（可删）'],
]

export function autoNoteForCommand(line: string): string | undefined {
  const commands = commandsIn(line)
  if (commands.every(({ program }) => program === 'cd')) return WORK_FOLDER_NOTE
  return NOTES.find(([pattern]) => commands.some(({ text }) => pattern.test(text)))?.[1]
}

const LOOKS_AROUND = /^(?:ls|ll|pwd|echo|cat|tail|head|vim|vi|nano|exit|logout|clear)$/
/** What the one before them has found. */
const SHOWS_PART = /^(?:[efz]?grep|sort|uniq|wc|cut|awk|sed|tr|less|more)$/

function isNavigationNoise(line: string): boolean {
  return commandsIn(line).every(({ program, joint, writes }) => {
    const isHarmless = LOOKS_AROUND.test(program) || (joint === '|' && SHOWS_PART.test(program))
    return isHarmless && writes.every((file) => file === '/dev/null')
  })
}

/**
 * The commands of a step out of all that was typed while it was tried out. Walking about folds into one `cd` before the
 * next command; where the folder can't be known, the walk stays as it was typed, or commands would run elsewhere.
 */
export function extractRehearsalCommands(record: string): StepCommands {
  const step: StepCommands = { commands: [], notes: [] }
  let place = AT_LOGIN
  /** Where the written commands have led so far. */
  let written: string | undefined
  /** The way to a folder that can't be known. */
  let walk: string[] = []
  const write = (command: string, note = autoNoteForCommand(command) ?? '') => {
    step.commands.push(command)
    step.notes.push(note)
  }
  const writeFolder = () => {
    const { folder } = place
    // nobody has gone anywhere yet, and in a run the cards before this one may have
    if (place === AT_LOGIN) return
    if (folder !== undefined && folder !== written) write(`cd ${shellWord(folder)}`, WORK_FOLDER_NOTE)
    for (const line of walk) write(line, WORK_FOLDER_NOTE)
    walk = []
    written = folder
  }

  for (const line of record.split('\n').map((typed) => typed.trim())) {
    if (!line || line.startsWith('#') || isNavigationNoise(line)) continue
    const next = placeAfter(place, line)
    if (commandsIn(line).some(({ program }) => program !== 'cd')) {
      writeFolder()
      write(line)
      if (next !== place) written = next.folder
    } else if (next.folder === undefined) {
      if (place.folder !== undefined && place.folder !== written) walk.push(`cd ${shellWord(place.folder)}`)
      walk.push(line)
    } else walk = []
    place = next
  }
  writeFolder()
  return step
}
