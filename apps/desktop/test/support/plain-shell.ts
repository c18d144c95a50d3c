import { writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * For terminals in a throw-away home: not the shell of whoever runs this, and only the programs that `path` names first.
 * On macOS terminals are logins, which would find the system's own, such as real agents, before those.
 */
export function plainShell(home: string, path: string | undefined): { SHELL: string; PATH: string } {
  writeFileSync(join(home, '.bash_profile'), `PATH='${path}'\n[ ! -e ~/.bashrc ] || . ~/.bashrc\n`)
  return { SHELL: '/bin/bash', PATH: path ?? '' }
}
