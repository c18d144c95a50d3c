import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { FileFilter, HostDialogs } from '../host.ts'
import { findProgram } from './find-browser.ts'

/** How to ask where there is no dialog program: the browser's own input box. */
export interface DialogPage {
  /** Undefined: cancelled. */
  prompt(text: string, proposal: string): Promise<string | undefined>
  alert(text: string): Promise<void>
}

/** Uses `zenity` where it is installed. */
export function createDialogs(page: DialogPage, hasDisplay: boolean): HostDialogs {
  async function ask(title: string, proposal: string, flags: readonly string[]): Promise<string> {
    if (!hasDisplay) return ''
    const zenity = findProgram('zenity')
    if (zenity) return run(zenity, ['--file-selection', `--title=${title}`, ...flags])
    return (await page.prompt(title, proposal))?.trim() ?? ''
  }
  return {
    openFolder: (_parent, { title }) => ask(title, homedir(), ['--directory']),
    openFile: (_parent, { title, filters }) => ask(title, join(homedir(), ''), filterFlags(filters)),
    saveFile: (_parent, { title, defaultPath = homedir(), filters }) =>
      ask(title, defaultPath, ['--save', `--filename=${defaultPath}`, ...filterFlags(filters)]),
    error: async (title, text) => {
      console.error(`${title}: ${text}`)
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
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'] })
    let output = ''
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text
    })
    child.once('error', () => resolve(''))
    child.once('close', () => resolve(output.replace(/\n$/, '')))
  })
}
