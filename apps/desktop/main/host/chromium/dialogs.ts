import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { logOf } from '../../kit/log.ts'
import { withOwnHandles } from '../../kit/own-handles.ts'
import type { FileFilter, HostDialogs, HostWindow } from '../host.ts'
import { findProgram } from './find-browser.ts'

const log = logOf('Host')

/** How to ask where there is no dialog program: the browser's own input box. */
export interface DialogPage {
  /** Undefined: cancelled. The page of `parent` stands still meanwhile. */
  prompt(parent: HostWindow | undefined, text: string, proposal: string): Promise<string | undefined>
  alert(text: string): Promise<void>
}

/** Uses `zenity` where it is installed. */
export function createDialogs(page: DialogPage, hasDisplay: boolean): HostDialogs {
  async function ask(
    parent: HostWindow | undefined,
    title: string,
    proposal: string,
    flags: readonly string[],
  ): Promise<string> {
    if (!hasDisplay) return ''
    const zenity = findProgram('zenity')
    if (zenity) return run(zenity, ['--file-selection', `--title=${title}`, ...flags])
    return (await page.prompt(parent, title, proposal))?.trim() ?? ''
  }
  return {
    openFolder: (parent, { title }) => ask(parent, title, homedir(), ['--directory']),
    openFile: (parent, { title, filters }) => ask(parent, title, homedir(), filterFlags(filters)),
    saveFile: (parent, { title, defaultPath = homedir(), filters }) =>
      ask(parent, title, defaultPath, ['--save', `--filename=${defaultPath}`, ...filterFlags(filters)]),
    error: async (title, text) => {
      log.error(`${title}: ${text}`)
      if (!hasDisplay) return
      const zenity = findProgram('zenity')
      if (zenity) await run(zenity, ['--error', '--no-markup', `--title=${title}`, `--text=${text}`])
      else await page.alert(`${title}\n\n${text}`)
    },
  }
}

function filterFlags(filters: readonly FileFilter[] = []): string[] {
  return filters.map(({ name, extensions }) => {
    const patterns = extensions.map((extension) => (extension === '*' ? '*' : `*.${extension}`))
    return `--file-filter=${name} | ${patterns.join(' ')}`
  })
}

/** What the program prints; empty when the user cancelled. */
function run(program: string, args: readonly string[]): Promise<string> {
  return new Promise((resolve) => {
    const child = spawn(...withOwnHandles(program, args), { stdio: ['ignore', 'pipe', 'ignore'] })
    let output = ''
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text
    })
    child.once('error', () => resolve(''))
    child.once('close', () => resolve(output.replace(/\n$/, '')))
  })
}
