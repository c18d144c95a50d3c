import { messageOf } from '@kelvaron/shared'

/** What went wrong with a file, and what its user can do; the system's own words only where they say more. */
const FAULTS: Readonly<Record<string, string>> = {
  ENOENT: '没有这个文件夹，请换一个位置',
  EACCES: '没有权限',
  EPERM: '没有权限',
  EROFS: '磁盘是只读的',
  ENOSPC: '磁盘已满',
  EBUSY: '文件正被别的程序占用',
}

export function faultText(error: unknown): string {
  const code = error instanceof Error && 'code' in error ? String(error.code) : ''
  return FAULTS[code] ?? messageOf(error)
}
