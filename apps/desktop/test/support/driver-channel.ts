import type { ChildProcess } from 'node:child_process'
import type { DriverAnswer, DriverRequest } from '../../main/host/chromium/driver-door.ts'

type WithoutId<Request> = Request extends unknown ? Omit<Request, 'id'> : never

/** Questions to the started application, over the private channel that Node gives a child process. */
export class DriverChannel {
  readonly #child: ChildProcess
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>()
  #lastId = 0

  constructor(child: ChildProcess) {
    this.#child = child
    child.on('message', (answer: DriverAnswer) => {
      const request = this.#waiting.get(answer.id)
      this.#waiting.delete(answer.id)
      if (answer.error === undefined) request?.resolve(answer.value)
      else request?.reject(new Error(answer.error))
    })
    child.on('exit', () => {
      for (const request of this.#waiting.values()) request.reject(new Error('The application has ended'))
      this.#waiting.clear()
    })
  }

  ask<Value>(request: WithoutId<DriverRequest>): Promise<Value> {
    const id = ++this.#lastId
    const waiting = Promise.withResolvers<unknown>()
    this.#waiting.set(id, waiting)
    if (this.#child.connected) {
      this.#child.send({ ...request, id }, (error) => {
        if (error) waiting.reject(error)
      })
    } else {
      waiting.reject(new Error('The application has ended'))
    }
    return waiting.promise as Promise<Value>
  }
}
