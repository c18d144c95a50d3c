import { readdirSync } from 'node:fs'
import { readStat } from '../../main/kit/running-programs.ts'

/** In Linux's own figure. */
export const startOf = (pid: number) => Number(readStat(pid)[19] ?? 0)

export const allPrograms = () =>
  readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(Number)

/** What this program has started is among them. The older ones are none of its business. */
export function laterPrograms(): number[] {
  const start = startOf(process.pid)
  return allPrograms().filter((pid) => pid !== process.pid && startOf(pid) >= start)
}

export function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name)
  } catch {
    // it has just ended
  }
}
