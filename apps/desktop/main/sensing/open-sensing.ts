import type { SettingValue } from '@kelvaron/shared'
import type { Places } from '../agents/places.ts'
import type { Host } from '../host/host.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { EventSpool } from './cli-event-spool.ts'
import { HookInstaller } from './cli-hook-install.ts'
import { ScreenWatcher } from './screen-watch.ts'
import { TermSense } from './term-sense.ts'

/** What agents show. Comes before the terminals, whose output goes here. */
export function openSensing(options: {
  readonly host: Pick<Host, 'app'>
  readonly home: string
  readonly environment: Places['environment']
  readonly dataFolder: string
  /** Agents report to us unless the user has switched that off. */
  readonly hooksEnabled: boolean
  readonly theme: () => SettingValue<'ui.theme'>
}) {
  const { host, home, environment, dataFolder, hooksEnabled, theme } = options
  const { executable, isPackaged } = host.app
  const hooks = new HookInstaller({ home, environment, dataFolder, executable, isPackaged })
  hooks.reconcileCliHooks(hooksEnabled)
  const sensing = new ScreenWatcher({ hasHooks: (cli) => hooks.isInstalled(cli), theme })
  return { hooks, sensing, dispose: () => sensing.dispose() }
}

/** What agents report themselves, put together with what they show. Nothing is read before `start`. */
export function openRounds(options: {
  readonly sensing: ScreenWatcher
  readonly terminals: Terminals
  readonly home: string
  readonly environment: Places['environment']
  /** Where the agents' hooks leave their events. */
  readonly eventFolder: string
}) {
  const { sensing, terminals, home, environment, eventFolder } = options
  const spool = new EventSpool(eventFolder)
  const rounds = new TermSense({ sensing, spool, terminals, places: { home, environment } })
  return {
    rounds,
    lastEventAt: () => spool.getLastHookEventAt(),
    start: () => spool.initCliEventSpool(),
    dispose() {
      rounds.dispose()
      spool.dispose()
    },
  }
}
