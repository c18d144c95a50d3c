import { type DeployStep, type DeployStepParams, normalizeRemotePath, OWN_BACKUPS, shellWord } from '@kelvaron/shared'
import { commandLinesIn, readShellWords } from '@kelvaron/shared/command-line'
import { backupPrefix } from './backup-card.ts'
import type { StepCommands } from './step-commands.ts'

export const WORK_FOLDER_NOTE = '进入工作目录（后续命令在此目录执行）'

/** `tar zxvf` does it as well as `tar -C site -xf`. */
export const UNPACKS = /^(?:unzip|unrar|7z\s+x|tar\s+(?:(?:.*\s)?-)?\w*x)/

export function workDirStepCommands({ dir = '', cmdsText = '' }: DeployStepParams): StepCommands {
  const lines = commandLinesIn(cmdsText)
  const folder = dir.trim()
  if (!folder) return { commands: lines, notes: lines.map(() => '') }
  return { commands: [`cd ${shellWord(folder)}`, ...lines], notes: [WORK_FOLDER_NOTE, ...lines.map(() => '')] }
}

export function parseWorkDirStep({ commands }: Pick<DeployStep, 'commands'>): DeployStepParams | undefined {
  const lines = commands.map((command) => command.trim())
  const [name, folder, ...more] = readShellWords(lines[0] ?? '') ?? []
  const entersFolder = name?.text === 'cd' && folder?.isLiteral && more.length === 0
  const rest = entersFolder ? lines.slice(1) : lines
  if (lines.length > 0 && rest.length === 0) return undefined
  return { dir: entersFolder ? folder.text : '', cmdsText: rest.join('\n') }
}

/** Without an address there is nothing to ask, and a start would wait in vain for the answer. */
export function healthStepCommands({ url = '', expect = '' }: DeployStepParams): StepCommands {
  const address = url.trim()
  if (!address) return { commands: [], notes: [] }
  const wanted = expect.trim().replace(/\s*[\r\n]\s*/g, '；')
  return {
    commands: [`curl -s -m 10 ${shellWord(address)}`],
    notes: [`健康检查：${wanted ? `预期 ${wanted}` : '预期正常响应（HTTP 200 / ok / UP）'}`],
  }
}

/** `curl` options that change what is asked or printed. The form has no place for them. */
const ASKS_OTHERWISE = /\s-(?:[a-zA-Z]*[XHdubkFowIL]\b|-(?:request|header|data|user|insecure|cookie))/

export function parseHealthStep({
  commands,
  notes,
}: Pick<DeployStep, 'commands' | 'notes'>): DeployStepParams | undefined {
  const [command = '', ...others] = commands.map((line) => line.trim()).filter(Boolean)
  const [program, ...words] = readShellWords(command) ?? []
  const url = words.find(({ text }) => /^https?:/.test(text))
  if (!/^(?:curl|wget)$/.test(program?.text ?? '') || !url?.isLiteral || others.length > 0) return undefined
  if (ASKS_OTHERWISE.test(command)) return undefined
  const expectation = notes.find((note) => note.includes('预期')) ?? ''
  return { url: url.text, expect: expectation.replace(/^[\s\S]*?预期\s*/, '') }
}

/**
 * Deletes old backups that this configuration has made, and by the names that its backup card gives them. The deletion
 * enters the folder itself: where that fails, nothing may be deleted, whichever folder the shell is in.
 */
export function gcStepCommands({ root = '', mode, count, days, prefix }: DeployStepParams): StepCommands {
  const folder = root.trim()
  if (!folder || /^(?:\/|~[^/]*)$/.test(normalizeRemotePath(folder))) return { commands: [], notes: [] }
  const enter = `cd ${shellWord(folder)}`
  const name = backupPrefix(prefix)
  const own = `grep -Fxf ${OWN_BACKUPS} 2>/dev/null | grep -E ${shellWord(`^${name.replace(/[.+()[\]{}^$]/g, '\\$&')}-[0-9]{8}-[0-9]{4}(-[0-9]+)*$`)}`
  // a server that stops in the middle must not leave half a backup that looks like a whole one
  const remove =
    'while IFS= read -r old; do mv -- "./$old" ./.deleted-backup && echo "删除 $old" && rm -rf ./.deleted-backup; done'
  const [clean, note] =
    mode === 'days'
      ? [
          `find . -maxdepth 1 -mindepth 1 -mtime +${atLeastOne(days)} | cut -c3- | ${own} | ${remove}`,
          `清理 ${atLeastOne(days)} 天前的旧备份（只清理这份配置自己的 ${name}-时间）`,
        ]
      : [
          `ls -1t | ${own} | tail -n +${atLeastOne(count) + 1} | ${remove}`,
          `删除旧备份：只保留最近 ${atLeastOne(count)} 个（只清理这份配置自己的 ${name}-时间）`,
        ]
  // entering a relative folder twice would lead elsewhere
  if (!/^[/~$]/.test(folder)) return { commands: [`${enter} && ${clean}`], notes: [note] }
  return { commands: [enter, `${enter} && ${clean}`], notes: ['进入历史版本目录', note] }
}

function atLeastOne(value: number | undefined): number {
  return Math.max(1, Math.trunc(Number(value)) || 1)
}
