// Loaded into a process, ends it with whoever started it. npm starts its scripts through a shell that keeps signals to
// itself and outlives npm, so who ends `npm start` or `npm test` would end nothing.
import { readFileSync } from 'node:fs'

const parent = process.ppid
const npm = npmAbove(parent)

setInterval(() => {
  if (process.ppid !== parent || npmAbove(parent) !== npm) process.kill(process.pid, 'SIGTERM')
}, 1000).unref()

/** The npm that has started this shell, where the system tells. */
function npmAbove(shell) {
  try {
    const pid = /.*\) \S (\d+)/.exec(readFileSync(`/proc/${shell}/stat`, 'utf8'))?.[1]
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').startsWith('npm ') ? pid : undefined
  } catch {
    return undefined
  }
}
