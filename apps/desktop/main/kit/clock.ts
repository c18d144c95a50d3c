/** The time, passed in wherever behaviour depends on it. */
export interface Clock {
  now(): number
}

export const systemClock: Clock = { now: () => Date.now() }

/**
 * For moments that are only compared with each other: it goes on evenly when somebody sets the system's time. What is
 * shown or stored comes from the system's clock.
 */
export const steadyClock: Clock = { now: () => Math.floor(performance.timeOrigin + performance.now()) }
