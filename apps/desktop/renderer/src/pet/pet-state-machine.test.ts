/*
 * Drives the pet's state machine with fake timers and checks the mode it reports after agent
 * events, after a long idle time and after an end that no event told of. A plain event target
 * takes over the global listener functions, so that a test can dispatch pointer events by hand. It
 * is shared by the tests, which is why each one ends by calling the stop function.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PetStateMachine } from './pet-state-machine.ts'

const page = new EventTarget()

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  vi.stubGlobal('removeEventListener', page.removeEventListener.bind(page))
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a start of work is celebrated, a second one longer', () => {
  const pet = new PetStateMachine()
  const stop = pet.start()
  pet.agentChanged({ sessionId: 'a', state: 'busy', justStarted: true })
  vi.advanceTimersByTime(1000)
  pet.agentChanged({ sessionId: 'b', state: 'busy', justStarted: true })
  // The second start restarts the celebration: it still runs after 2300 ms, 3300 ms after the
  // first start, and is over at 2500 ms.
  vi.advanceTimersByTime(2300)
  expect(pet.state().mode).toBe('done')
  vi.advanceTimersByTime(200)
  expect(pet.state().mode).toBe('work')
  pet.agentChanged({ sessionId: 'a', state: 'unknown', justStarted: false })
  pet.agentChanged({ sessionId: 'b', state: 'idle', justStarted: false })
  expect(pet.state().mode).toBe('pet')
  stop()
})

test('left alone it falls asleep, and a touch wakes it', () => {
  const pet = new PetStateMachine()
  const stop = pet.start()
  vi.advanceTimersByTime(179_000)
  expect(pet.state().mode).toBe('pet')
  // Idleness is checked every 2 s, so these 3 s take in the checks at 180 s and 182 s.
  vi.advanceTimersByTime(3000)
  expect(pet.state().mode).toBe('sleep')
  page.dispatchEvent(new Event('pointermove'))
  expect(pet.state().mode).toBe('pet')
  stop()
})

test('a terminal that ended while busy drops out with the next look', async () => {
  vi.stubGlobal('kelvaron', { cliIdleStateAll: async () => ({}), deployActiveGet: async () => ({ count: 0 }) })
  const pet = new PetStateMachine()
  const stop = pet.start()
  await vi.advanceTimersByTimeAsync(100)
  pet.agentChanged({ sessionId: 'a', state: 'busy', justStarted: false })
  expect(pet.state().mode).toBe('work')
  // Long enough for one poll, whose empty answer drops 'a'. The async variant also lets the
  // awaited answers settle.
  await vi.advanceTimersByTimeAsync(5000)
  expect(pet.state().mode).toBe('pet')
  stop()
})
