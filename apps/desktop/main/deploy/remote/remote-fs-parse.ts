import { type Outcome, type RemoteDirListing, shellPath, shq } from '@kelvaron/shared'

const LIST_OK = '__PL_RDP_OK__'
const LIST_ERROR = '__PL_RDP_ERR__'
const MKDIR_OK = '__PL_RDP_MKDIR_OK__'
const MKDIR_ERROR = '__PL_RDP_MKDIR_ERR__'
const END = '__PL_RDP_END__'

const MOST_ENTRIES = 5000

const print = (marker: string) => `printf '%s\\n' '${marker}'`
const targetOf = (path: string | undefined) => path?.trim() || '~'

/** Marks what belongs to the answer: a login may print notices at any moment. */
export function buildListCommand(path?: string): string {
  // in a terminal `ls` quotes names with blanks and, without a UTF-8 locale, writes `?` for Chinese
  const list = `${print(LIST_OK)}; pwd; QUOTING_STYLE=literal command ls -1apL 2>/dev/null | cat; ${print(END)}`
  return `cd ${shellPath(targetOf(path))} 2>/dev/null; if [ $? -eq 0 ]; then ${list}; else ${print(LIST_ERROR)}; fi`
}

export function parseListOutput(output: string, path?: string): RemoteDirListing {
  const target = targetOf(path)
  const start = output.lastIndexOf(LIST_OK)
  if (output.lastIndexOf(LIST_ERROR) > start) return { ok: false, error: `目录不存在或无权限访问：${target}` }
  if (start < 0) return { ok: false, error: '列目录命令未返回结果（连接中断或输出异常），请重试' }
  const end = output.indexOf(END, start)
  if (end < 0) return { ok: false, error: '列目录输出不完整（超时截断），请重试' }
  const lines = output
    .slice(start + LIST_OK.length, end)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  const folder = lines[0]?.startsWith('/') ? lines[0] : target
  const entries = lines
    .slice(1, 1 + MOST_ENTRIES)
    .map((line) =>
      line.endsWith('/') ? { name: line.slice(0, -1), dir: true } : { name: line.replace(/[@*]$/, ''), dir: false },
    )
    .filter(({ name, dir }) => name !== '' && !(dir && (name === '.' || name === '..')))
    .sort((a, b) => Number(b.dir) - Number(a.dir) || a.name.localeCompare(b.name))
  return { ok: true, path: folder, entries, ...(target === '~' && { home: folder }) }
}

export function buildMkdirCommand(parent: string | undefined, name: string): string {
  const make = `cd ${shellPath(targetOf(parent))} 2>/dev/null && mkdir -p -- ${shq(name)} 2>/dev/null`
  return `${make} && ${print(MKDIR_OK)} || ${print(MKDIR_ERROR)}; ${print(END)}`
}

export function parseMkdirOutput(output: string): Outcome {
  if (output.lastIndexOf(MKDIR_OK) > output.lastIndexOf(MKDIR_ERROR)) return { ok: true }
  return { ok: false, error: '新建文件夹失败（没有权限、父目录不存在，或名称不合法）' }
}
