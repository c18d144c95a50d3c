import { mkdirSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ScreenWatcher } from '../apps/desktop/main/sensing/screen-watch.ts'
import { ShellBridge } from '../apps/desktop/main/terminals/shell-bridge.ts'
import { TermTape } from '../apps/desktop/main/terminals/term-tape.ts'
import { plainShell } from '../apps/desktop/test/support/plain-shell.ts'

const fakeAgents = join(import.meta.dirname, '../apps/desktop/test/fake-agent/bin')

const IDLE_MS = 5000

export interface Result {
  readonly name: string
  readonly value: number
  readonly unit: string
  readonly limit: { readonly atLeast: number } | { readonly below: number }
  /** What it was measured against. */
  readonly beside?: string
}

/** Everything that takes part in a terminal, with a stand-in for the window that takes records as text. */
export class Stage {
  readonly sensing = new ScreenWatcher({
    hasHooks: () => false,
    theme: () => 'dark',
  })
  readonly bridge: ShellBridge
  readonly window = {
    id: 1,
    isDestroyed: () => false,
    catchingUp: () => undefined,
    send: (event: string, value: unknown) => void JSON.stringify({ event, value }),
  }

  constructor(folder: string) {
    const home = join(folder, 'home')
    mkdirSync(home, { recursive: true })
    const path = [fakeAgents, dirname(process.execPath), process.env.PATH].join(delimiter)
    this.bridge = new ShellBridge({
      dataFolder: folder,
      home,
      environment: { ...plainShell(home, path), HOME: home },
      agentEnvironment: {},
      screens: this.sensing,
      providers: {
        withOwnProvider: () => ({ ok: false }),
        resolveLiveProviderId: () => null,
        mayGetAddress: () => false,
      },
      tapes: new TermTape(join(folder, 'term-tapes'), {}),
      sshClients: { openSsh: () => undefined, plink: () => undefined },
      presetGroups: () => [],
      broadcast: () => undefined,
    })
    this.sensing.setTerminals(this.bridge)
    this.sensing.replies.add((sessionId, data) => this.bridge.shellStreamStdin(sessionId, data, 'bench'))
  }

  [Symbol.dispose](): void {
    this.bridge.dispose()
    this.sensing.dispose()
  }
}

/** With what the work leaves for the end of its turn, such as telling the windows. */
export async function timeOf(work: () => unknown): Promise<number> {
  const startedAt = performance.now()
  work()
  await undefined
  return performance.now() - startedAt
}

export function percentile(values: readonly number[], percent: number): number {
  const sorted = values.toSorted((a, b) => a - b)
  return sorted[Math.min(sorted.length - 1, Math.floor((sorted.length * percent) / 100))] ?? Number.NaN
}

/** How much of one core this process takes while nobody asks it for anything, in percent. */
export async function shareOfIdleTime(): Promise<number> {
  const before = process.cpuUsage()
  await wait(IDLE_MS)
  const { user, system } = process.cpuUsage(before)
  return ((user + system) / 1000 / IDLE_MS) * 100
}
