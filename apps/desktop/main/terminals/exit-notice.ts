/** A terminal's last words to whoever hears its output. Programs may print the same: only `sessionEndSubscribers` know. */
export function exitNotice(code: number): string {
  return `\r\n[进程已退出, code=${code}]`
}

export function isExitNotice(data: string): boolean {
  return /^\r\n\[进程已退出, code=-?\d+\]$/.test(data)
}
