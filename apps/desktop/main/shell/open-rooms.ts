import { logOf } from '../kit/log.ts'

const log = logOf('main')
/** What the wiring needs of a room beside its operations. */
export interface Room {
  /** For the pages; `serveBridge` gets them by family. */
  readonly handlers?: object
  /** Saves, and lets go of the outside world. */
  dispose?(): void
}

/** The rooms in the order in which they were opened. They end the other way round, as each may need those before it. */
export class OpenRooms {
  readonly #rooms = new Map<string, Room>()

  /** Answers the room, so that opening and adding it is one line. */
  add<Opened extends Room>(name: string, room: Opened): Opened {
    this.#rooms.set(name, room)
    return room
  }

  /** The second time nothing is left to end. */
  dispose(): void {
    const rooms = [...this.#rooms].reverse()
    this.#rooms.clear()
    for (const [name, room] of rooms) {
      try {
        room.dispose?.()
      } catch (error) {
        log.warn(`${name} did not end well:`, error) // the others save as well
      }
    }
  }
}
