/**
 * A terminal's last words to whoever hears its output. The phone and the deployments know the end by exactly this text,
 * as a chunk of its own: the same words within output are output.
 */
export function exitNotice(code: number): string {
  return `\r\n[进程已退出, code=${code}]`
}

/** Undefined for output. */
export function exitCodeIn(data: string): number | undefined {
  const [, code] = /^\r\n\[进程已退出, code=(-?\d+)\]$/.exec(data) ?? []
  return code === undefined ? undefined : Number(code)
}
