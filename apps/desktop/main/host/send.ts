import type { EventMethod, ValueOf } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import type { Host, HostWindow } from './host.ts'

const log = logOf('Host')

/** Pushes an event to one page. Nothing happens when its window is gone. */
export function sendTo<Event extends EventMethod>(
  window: Pick<HostWindow, 'isDestroyed' | 'send'> | undefined,
  event: Event,
  value: ValueOf<Event>,
): void {
  try {
    if (window && !window.isDestroyed()) window.send(event, value)
  } catch (error) {
    log.warn(`${event} not delivered:`, error)
  }
}

export function sendToAll<Event extends EventMethod>(host: Host, event: Event, value: ValueOf<Event>): void {
  for (const window of host.windows()) sendTo(window, event, value)
}
