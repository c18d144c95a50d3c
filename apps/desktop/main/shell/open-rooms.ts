import { logOf } from '../kit/log.ts'

const log = logOf('main')

/** What the wiring needs of a room beside its operations. */
interface Room {
  /** For the pages; `serveBridge` gets them by family. */
  readonly handlers?: object
  /** Saves, and lets go of the outside world. */
  dispose?(): void
}

/** The rooms in the order in which they were opened. They end the other way round, as each may need those before it. */
export class OpenRooms {
  readonly #rooms: Room[] = []

  /** Answers the room, so that opening and adding it is one line. */
  add<Opened extends Room>(room: Opened): Opened {
    this.#rooms.push(room)
    return room
  }

  /** The second time nothing is left to end. */
  dispose(): void {
    for (const room of this.#rooms.splice(0).reverse()) {
      try {
        room.dispose?.()
      } catch (error) {
        log.warn('a room did not end well:', error) // the others save as well
      }
    }
  }
}
