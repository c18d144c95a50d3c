import type { HostApp, HostNotification } from '../host.ts'
import type { ChromiumWindow } from './chromium-window.ts'

/** Set by the test driver beside the private channel of a child process; without both there is no door. */
const DOOR_FLAG = 'PELORA_DRIVER'

/** What the test driver asks for, each with an id that the answer carries. */
export type DriverRequest = { readonly id: number } & (
  | { readonly ask: 'windows' }
  | { readonly ask: 'devtools'; readonly window: number; readonly method: string; readonly params: object }
  | { readonly ask: 'press'; readonly window: number; readonly button: 'close' | 'minimize' | 'restore' }
  | { readonly ask: 'place'; readonly window: number; readonly bounds: Partial<DriverWindow['bounds']> }
  | { readonly ask: 'answerDialogs'; readonly paths: readonly string[] }
  | { readonly ask: 'notifications' }
  | { readonly ask: 'quit' }
)

export interface DriverAnswer {
  readonly id: number
  readonly value?: unknown
  readonly error?: string
}

export interface DriverWindow {
  readonly id: number
  readonly route: string
  readonly loaded: boolean
  readonly visible: boolean
  readonly maximized: boolean
  readonly focused: boolean
  readonly alwaysOnTop: boolean
  readonly bounds: { readonly x: number; readonly y: number; readonly width: number; readonly height: number }
}

/** A host as its driver sees it. */
interface DrivenHost {
  readonly app: HostApp
  windows(): readonly ChromiumWindow[]
  /** What the user will choose in the next dialogs. */
  readonly dialogAnswers: string[]
  readonly notifications: readonly HostNotification[]
}

/** True once: the flag goes, so that no terminal inherits it. */
export function takeDoorFlag(): boolean {
  const wanted = process.env[DOOR_FLAG] === '1' && process.send !== undefined
  delete process.env[DOOR_FLAG]
  return wanted
}

/** Lets the process that started us play the user. It ends with that process. */
export function openDriverDoor(host: DrivenHost): void {
  process.on('disconnect', () => host.app.exit(1))
  process.on('message', (request: DriverRequest) => {
    answer(host, request).then(
      (value) => reply({ id: request.id, value }),
      (error) => reply({ id: request.id, error: error instanceof Error ? error.message : String(error) }),
    )
  })
}

function reply(answer: DriverAnswer): void {
  if (process.connected) process.send?.(answer)
}

async function answer(host: DrivenHost, request: DriverRequest): Promise<unknown> {
  switch (request.ask) {
    case 'windows':
      return host.windows().map(describe)
    case 'devtools':
      return findWindow(host, request.window).devtools(request.method, request.params)
    case 'press': {
      const window = findWindow(host, request.window)
      return window[request.button]()
    }
    case 'place':
      return findWindow(host, request.window).setBounds(request.bounds)
    case 'answerDialogs':
      host.dialogAnswers.push(...request.paths)
      return undefined
    case 'notifications':
      return host.notifications.map(({ title, body }) => ({ title, body }))
    case 'quit':
      return host.app.quit()
  }
}

function findWindow(host: DrivenHost, id: number): ChromiumWindow {
  const window = host.windows().find((candidate) => candidate.id === id)
  if (!window) throw new Error(`Window ${id} is closed`)
  return window
}

function describe(window: ChromiumWindow): DriverWindow {
  return {
    id: window.id,
    route: window.route ?? '',
    loaded: window.isLoaded(),
    visible: window.isVisible(),
    maximized: window.isMaximized(),
    focused: window.isFocused(),
    alwaysOnTop: window.frame.alwaysOnTop,
    bounds: window.bounds(),
  }
}
