/**
 * For moments that are only compared with each other: it goes on evenly when somebody sets the system's time. What is
 * shown or stored comes from `Date.now()`.
 */
export function steadyNow(): number {
  return Math.floor(performance.timeOrigin + performance.now())
}
