import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PORT_BINDING } from '../../../bridge/page-port.ts'
import { appFolder } from '../app-folder.ts'
import type { WindowOptions } from '../host.ts'
import type { DevTools } from './devtools.ts'
import { PAGE_ORIGIN } from './page-server.ts'

/** Behind pages that say nothing about their ground, and around see-through ones until they have loaded. */
const DARK = '#14181f'

/** Nothing can be seen through these windows: there such a page stands on a ground as light or dark as its theme. */
const ON_SOLID_GROUND = `;addEventListener('DOMContentLoaded', () => { document.documentElement.style.background = 'Canvas' })`

let preload: Promise<string> | undefined

/** The script that gives a page its bridge. */
export function loadPreload(): Promise<string> {
  preload ??= readFile(join(appFolder, 'dist', 'bridge', 'preload-chromium.js'), 'utf8')
  return preload
}

/** Sets a fresh page up before its first script runs. All of it is needed, or the bridge may come too late. */
export async function preparePage(
  devtools: DevTools,
  sessionId: string,
  source: string,
  options: WindowOptions,
  hasTransparency: boolean,
): Promise<void> {
  const ask = (method: string, params?: object) => devtools.send(method, params, sessionId)
  const patterns = [
    { urlPattern: `${PAGE_ORIGIN}/*` },
    { urlPattern: 'kelvaron-file:*' },
    { urlPattern: '*', resourceType: 'Document' },
  ]
  await Promise.all([
    ask('Page.enable'),
    ask('Runtime.enable'),
    ask('Log.enable'),
    ask('Fetch.enable', { patterns }),
    ask('Runtime.addBinding', { name: PORT_BINDING }),
    ask('Page.addScriptToEvaluateOnNewDocument', {
      source: options.transparent && !hasTransparency ? source + ON_SOLID_GROUND : source,
      runImmediately: true,
    }),
    ask('Emulation.setDefaultBackgroundColorOverride', { color: backgroundColor(options, hasTransparency) }),
    ask('Runtime.runIfWaitingForDebugger'),
  ])
}

function backgroundColor({ transparent, backgroundColor }: WindowOptions, hasTransparency: boolean): object {
  if (transparent && hasTransparency) return { r: 0, g: 0, b: 0, a: 0 }
  const color = (!transparent && backgroundColor) || DARK
  const [r, g, b] = (color.match(/[0-9a-f]{2}/gi) ?? []).map((hex) => Number.parseInt(hex, 16))
  return { r, g, b, a: 1 }
}
