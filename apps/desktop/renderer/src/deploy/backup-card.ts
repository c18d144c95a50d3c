import { type DeployStep, type DeployStepParams, shellWord } from '@kelvaron/shared'
import { readShellWords, type ShellWord } from '@kelvaron/shared/command-line'
import { resolveCdFolder } from './remote-path.ts'
import type { StepCommands } from './step-commands.ts'

/** Stands in for the time of the run. The run finds it by its form, a date and a number, and puts its own there. */
const BACKUP_SAMPLE_STAMP = '20260101-0000'

const USUAL_PREFIX = 'bak'

/** A date, perhaps with a number, at the end of a folder's name. */
const STAMP = /-\d{8}(?:-\d+)?(?=\/|$)/

interface BackupManner {
  readonly mode: 'move' | 'copy'
  readonly prefix: string
  readonly remark: string
}

/**
 * A folder of its own for each backup, then what goes into it. Nothing without both folders: half a card must not move
 * anything.
 */
export function backupStepCommands(params: DeployStepParams): StepCommands {
  const source = withoutEndSlashes(params.srcDir ?? '')
  if (!source || !params.backupRoot?.trim()) return { commands: [], notes: [] }
  const { mode, prefix, remark } = effectiveBackupParams(params)
  const folder = backupDirFor(params.backupRoot, prefix ?? '')
  const isMove = mode !== 'copy'
  const files = params.scope === 'files' ? splitBackupFiles(params.files ?? '') : undefined

  const what = files ? `把 ${source} 下的指定文件（${files.join('、') || '见下方命令'}）` : `把 ${source} 下的全部文件`
  const how = isMove ? '移动到备份目录（原位置清空，随后上传新版本）' : '复制到备份目录（原文件保留）'
  const sample = `建立本次备份目录（${what}${how}；目录名中的时间 ${BACKUP_SAMPLE_STAMP} 为示意，执行时自动用当前时间+序号）`
  const wish = params.note?.trim() ? `要求：${params.note.trim()}。` : remark?.trim() ? `备注：${remark.trim()}。` : ''

  const commands = [`mkdir -p ${shellWord(folder)}`]
  const notes = [wish + sample]
  const add = (command: string, note: string) => {
    commands.push(command)
    notes.push(note)
  }
  if (!files) {
    const from = shellWord(source)
    const to = shellWord(folder)
    add(isMove ? `mv ${from}/* ${to}/` : `cp -af ${from}/. ${to}/`, what + how)
  }
  for (const file of files ?? []) {
    const from = shellWord(`${source}/${file}`)
    const to = shellWord(`${folder}/${file}`)
    if (file.includes('/')) add(`mkdir -p ${shellWord(`${folder}/${parentOf(file)}`)}`, `为 ${file} 建备份子目录`)
    if (isMove) add(`mv ${from} ${to}`, `备份文件 ${file}（移动，原位置不再保留）`)
    else add(`cp -f ${from} ${to}`, `备份文件 ${file}（复制，原文件保留）`)
  }
  return { commands, notes }
}

export function backupDirFor(root: string, prefix: string): string {
  return `${withoutEndSlashes(root)}/${backupPrefix(prefix)}-${BACKUP_SAMPLE_STAMP}`
}

/** What the names of a configuration's backups begin with. */
export function backupPrefix(prefix = ''): string {
  return (prefix.trim() || USUAL_PREFIX).replace(/[\s/*?'"\\|;&<>]+/g, '-')
}

/** How a configuration of this name calls its backups, unless the user has chosen something else. */
export function ownPrefix(name: string): string {
  return name.trim().replace(/[^\p{L}\p{N}_.-]+/gu, '-')
}

/** Two configurations may keep their backups in one folder: each calls them by its own name, unless the user has chosen one. */
export function withOwnBackups(steps: readonly DeployStep[], name: string): DeployStep[] {
  const own = ownPrefix(name)
  const named = steps.map((step): DeployStep => {
    if (step.kind !== 'backup' || !step.params || !own) return step
    const { prefix } = effectiveBackupParams(step.params)
    if (prefix && prefix !== USUAL_PREFIX) return step
    const note = step.params.note?.replace(/(备份前缀\s*[:：]\s*)bak(?![\w-])/, `$1${own}`)
    return { ...step, params: { ...step.params, prefix: own, ...(note && { note }) } }
  })
  const backup = named.find(({ kind, params }) => kind === 'backup' && params)?.params
  // without a backup card those called `bak` are somebody else's
  const prefix = (backup && effectiveBackupParams(backup).prefix) || own
  return named.map((step) =>
    step.kind === 'gc' && step.params && prefix ? { ...step, params: { ...step.params, prefix } } : step,
  )
}

export function splitBackupFiles(text: string): string[] {
  const names = text.split(/[\r\n,，]/).map((name) => name.trim().replace(/^[/\\]+|[/\\]+$/g, ''))
  return [...new Set(names.filter(Boolean))]
}

/** The card shows these settings as one sentence, which the user may rewrite. */
export function composeBackupNote({ mode, prefix, remark }: DeployStepParams): string {
  return `${mode === 'copy' ? '复制备份' : '移动备份'}，备份前缀：${prefix || 'bak'}，其它备注：${remark ?? ''}`
}

function parseBackupNote(note: string, fallback: BackupManner): BackupManner {
  const text = note.trim()
  if (!text) return fallback
  const mode = text.includes('复制') ? 'copy' : text.includes('移动') ? 'move' : fallback.mode
  const named = /备份前缀\s*[:：]\s*([^\s，,。；;、]+)/.exec(text)?.[1]
  // "xxx" is what people write for a name still to be chosen
  const prefix = named && !/^[xXＸ]{2,}$/.test(named) ? named : fallback.prefix
  const remark =
    /其它备注\s*[:：]([\s\S]*)/.exec(text)?.[1] ??
    text
      .replace(/备份前缀\s*[:：]\s*[^\s，,。；;、]*/g, '')
      .replace(/移动备份|复制备份|移动|复制/g, '')
      .replace(/^[\s，,、。；;]+|[\s，,、。；;]+$/g, '')
  return { mode, prefix, remark: remark.trim() }
}

/** The sentence decides, except on older cards that name single files. */
export function effectiveBackupParams(params: DeployStepParams): DeployStepParams {
  if (params.scope === 'files' || !params.note?.trim()) return params
  return {
    ...params,
    ...parseBackupNote(params.note, {
      mode: params.mode === 'copy' ? 'copy' : 'move',
      prefix: params.prefix ?? '',
      remark: params.remark ?? '',
    }),
  }
}

/** The form of commands that only make a folder and copy or move into it. */
export function parseBackupStep({ commands }: Pick<DeployStep, 'commands'>): DeployStepParams | undefined {
  const lines = commands.map((command) => command.trim()).filter(Boolean)
  const parsed = lines.map(plainWords)
  if (parsed.some((words) => !words || !/^(?:cd|mkdir|cp|mv)$/.test(words[0] ?? ''))) return undefined
  const plain = parsed.filter((words) => words !== undefined)
  const copies = plain.filter(([name]) => name === 'cp' || name === 'mv')
  const [first] = copies
  // the form copies single files without what lies below them
  if (!first || copies.some((words) => !isWholeFolder(words) && words.some((word) => /^-\w*[arR]/.test(word)))) {
    return undefined
  }

  const workFolder = plain.find(([name]) => name === 'cd')?.[1] ?? ''
  const made = plain.find(([name, option]) => name === 'mkdir' && option === '-p')?.[2]
  const [source = '', ...others] = operands(first)
  const target = made ?? others.at(-1) ?? ''
  const { root, prefix } = made ? placeOfMade(made, workFolder) : placeOfTarget(target)
  // the form's own commands enter no folder
  const fromWorkFolder = (path: string) => (workFolder && path ? (resolveCdFolder(workFolder, path) ?? path) : path)

  const isAll = isWholeFolder(first)
  const srcDir = isAll ? fromWorkFolder(source.replace(/\/[*.]$/, '')) : workFolder || parentOf(source) || source
  if (!srcDir || !root) return undefined
  const files = isAll ? [] : copies.map((words) => relativeName(operands(words)[0] ?? '', srcDir)).filter(Boolean)
  const params = {
    srcDir,
    backupRoot: fromWorkFolder(root),
    mode: copies.some(([name]) => name === 'mv') ? 'move' : 'copy',
    scope: isAll ? 'all' : 'files',
    files: files.join(', '),
    prefix,
    remark: '',
  } as const
  return { ...params, note: composeBackupNote(params) }
}

/** None when the shell has something to fill in, other than the content of a folder. */
function plainWords(command: string): string[] | undefined {
  const words = readShellWords(command)
  const isPlain = ({ text, isLiteral }: ShellWord) => isLiteral || /^[^$`*?[{(]*\/\*$/.test(text)
  return words?.every(isPlain) ? words.map(({ text }) => text) : undefined
}

function operands([name, ...words]: readonly string[]): string[] {
  return words.filter((word) => word !== name && !word.startsWith('-'))
}

function isWholeFolder(words: readonly string[]): boolean {
  return /\/[*.]$/.test(operands(words)[0] ?? '')
}

function placeOfMade(made: string, workFolder: string): { root: string; prefix: string } {
  const path = withoutEndSlashes(made)
  const stamp = STAMP.exec(path)
  const unstamped = stamp ? path.slice(0, stamp.index) : parentOf(path)
  if (!unstamped.includes('/')) return { root: workFolder, prefix: unstamped || 'bak' }
  return { root: parentOf(unstamped) || unstamped, prefix: lastOf(unstamped) || 'bak' }
}

function placeOfTarget(target: string): { root: string; prefix: string } {
  const stamp = STAMP.exec(target)
  const unstamped = stamp ? target.slice(0, stamp.index) : parentOf(withoutEndSlashes(target))
  return { root: parentOf(unstamped) || unstamped, prefix: lastOf(unstamped) || 'bak' }
}

function relativeName(path: string, folder: string): string {
  return path.startsWith(`${folder}/`) ? path.slice(folder.length + 1) : lastOf(path)
}

function withoutEndSlashes(path: string): string {
  return path.trim().replace(/\/+$/, '')
}

/** Empty for a path without a folder. */
function parentOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}

function lastOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}
