/** The time, passed in wherever behaviour depends on it. */
export interface Clock {
  now(): number
}

export const systemClock: Clock = { now: () => Date.now() }
