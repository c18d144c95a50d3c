import { LOCAL_USER_ID } from '../cloud/cloud-auth.ts'

/** Whose account something goes to. */
export interface Owner {
  readonly userId: string
}

/** What was done while nobody was logged in belongs to whoever logs in next, and until then to nobody. */
export class Owners {
  readonly #getUserId: () => string
  #current: { userId: string }

  constructor(getUserId: () => string) {
    this.#getUserId = getUserId
    this.#current = { userId: getUserId() }
  }

  /** Of what happens now. Somebody who logs in later becomes the owner of what was nobody's. */
  current(): Owner {
    const userId = this.#getUserId()
    if (this.#current.userId === LOCAL_USER_ID) this.#current.userId = userId
    else if (this.#current.userId !== userId) this.#current = { userId }
    return this.#current
  }
}
