import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { withOwnHandles } from '../../kit/own-handles.ts'
import { findBrowser, findProgram } from './find-browser.ts'

/** An opener that has not failed by then has found a program. */
const OPENER_MS = 3000

/** Opens web addresses, files and folders the way the user's desktop does. */
export class SystemOpener {
  /** Without a system opener the address is shown by the browser that draws our windows. */
  async openExternal(url: string): Promise<void> {
    if ((await openWithSystem(url)) === '') return
    const browser = findBrowser()
    if (!browser) throw new Error('找不到可以打开网址的浏览器')
    const flags = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
    const problem = await start(browser, [...flags, '--no-first-run', url])
    if (problem) throw new Error(problem)
  }

  async openPath(path: string): Promise<string> {
    return existsSync(path) ? openWithSystem(path) : `找不到 ${path}`
  }

  showInFolder(path: string): void {
    void this.openPath(dirname(path))
  }
}

async function openWithSystem(target: string): Promise<string> {
  if (process.platform === 'win32') return start('rundll32.exe', ['url.dll,FileProtocolHandler', target])
  const opener = findProgram(process.platform === 'darwin' ? 'open' : 'xdg-open')
  return opener ? start(opener, [target]) : '系统没有可以打开它的程序'
}

/** Answers an error text; empty when the program runs or has done its work. */
function start(program: string, args: readonly string[]): Promise<string> {
  return new Promise((resolve) => {
    const child = spawn(...withOwnHandles(program, args), { stdio: 'ignore', detached: true })
    child.unref()
    const timer = setTimeout(() => resolve(''), OPENER_MS)
    timer.unref()
    child.once('error', (error) => resolve(error.message))
    child.once('exit', (code) => resolve(code === 0 ? '' : `${program}: ${code}`))
  })
}
