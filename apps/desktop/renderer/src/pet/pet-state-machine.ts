/*
 * Turns agent events, deployment events, pointer activity and the cursor's place into one small
 * state: the pet's mode, whether it blinks and where its pupils point. Handlers and timers change
 * private fields and end in one update step, which derives the state anew and publishes it only if
 * a value differs. Events bring changes as they happen, while a regular poll overwrites what they
 * left. The hook makes one machine for each mounted component, starts it in an effect and hands
 * the returned stop function back as the cleanup.
 */
import type { CliIdleStateEvent, DeployActivity } from '@kelvaron/shared'
import { useEffect, useState, useSyncExternalStore } from 'react'
import { callBridge, onBridgeEvent } from '../base/bridge.ts'
import { PageState } from '../base/page-state.ts'
import { whileShown } from '../base/rest.ts'
import { readRoute } from '../base/routes.ts'
import {
  CELEBRATION_MS,
  fixedPet,
  type PetMode,
  type PetState,
  petMode,
  pupilOffset,
  USER_IDLE_MS,
} from './pet-rules.ts'

const IDLE_CHECK_MS = 2000
/** Repairs what a lost event left behind, such as a terminal that ended while it was busy. */
const POLL_MS = 5000
const BLINK_PAUSE_MS = 2600
const BLINK_PAUSE_SPREAD_MS = 2200
const BLINK_MS = 150
const EYES_SHUT: readonly PetMode[] = ['sleep', 'error', 'wake']

/** The pet's mood, from what agents, deployments and the user are doing. Lives while somebody shows the pet. */
export class PetStateMachine extends PageState<PetState> {
  readonly #fixed: PetMode | undefined
  #busyTerminals = new Set<string>()
  #isDeploying = false
  #lastActivityAt = Date.now()
  #isUserAway = false
  #celebration: ReturnType<typeof setTimeout> | undefined
  #blinking = false
  #pupil = { x: 0, y: 0 }

  constructor(fixed?: PetMode) {
    super({ mode: 'pet', blinking: false, pupilX: 0, pupilY: 0 })
    this.#fixed = fixed
    this.#update()
  }

  /** Answers the way to stop it. */
  start(): () => void {
    // Wakes the pet at once, without waiting for the next idle check.
    const touched = () => {
      this.#lastActivityAt = Date.now()
      this.#isUserAway = false
      this.#update()
    }
    addEventListener('pointermove', touched)
    addEventListener('pointerdown', touched)
    const stops = [
      () => removeEventListener('pointermove', touched),
      () => removeEventListener('pointerdown', touched),
      () => clearTimeout(this.#celebration),
      onBridgeEvent('onGlobalMousePosition', (cursor) => {
        // Cursor and centre have to share screen coordinates: a window at screenX 100 with an
        // innerWidth of 200 has its centre at x = 200.
        const centre = { x: screenX + innerWidth / 2, y: screenY + innerHeight / 2 }
        this.#pupil = pupilOffset(cursor, centre)
        this.#update()
      }),
      whileShown(() => this.#blinkNowAndThen()),
    ]
    // A fixed mode needs neither work nor idleness watched, but such a pet still blinks and
    // follows the cursor.
    if (!this.#fixed) stops.push(...this.#watchWork())
    return () => {
      for (const stop of stops) stop()
    }
  }

  #watchWork(): (() => void)[] {
    const idleCheck = setInterval(() => {
      // Checked only every IDLE_CHECK_MS, so sleep can come up to 2 s after the limit has passed.
      this.#isUserAway = Date.now() - this.#lastActivityAt > USER_IDLE_MS
      this.#update()
    }, IDLE_CHECK_MS)
    return [
      () => clearInterval(idleCheck),
      whileShown(() => {
        const poll = setInterval(() => void this.#readWork(), POLL_MS)
        // The interval first fires after 5 s; this reads the present state right away.
        void this.#readWork()
        return () => clearInterval(poll)
      }),
      onBridgeEvent('onCliIdleState', (event) => this.agentChanged(event)),
      onBridgeEvent('onDeployActive', (activity) => this.deploymentChanged(activity)),
    ]
  }

  agentChanged({ sessionId, state, justStarted }: CliIdleStateEvent): void {
    if (!sessionId) return
    // Whatever is not 'busy', 'unknown' included, takes the terminal out of the set.
    if (state === 'busy') this.#busyTerminals.add(sessionId)
    else this.#busyTerminals.delete(sessionId)
    // Has to come before the update, which takes a pending timer as the sign of a celebration.
    if (state === 'busy' && justStarted) this.#celebrate()
    this.#update()
  }

  deploymentChanged({ count = 0, changed }: DeployActivity): void {
    this.#isDeploying = count > 0
    if (changed) this.#celebrate()
    this.#update()
  }

  async #readWork(): Promise<void> {
    const [agents, deployments] = await Promise.all([callBridge('cliIdleStateAll'), callBridge('deployActiveGet')])
    // The set is replaced, not merged, so a terminal absent from the answer drops out: { a:
    // 'busy', b: 'idle' } leaves only 'a'. Without an answer the last known set stays.
    if (agents) this.#busyTerminals = new Set(Object.keys(agents).filter((id) => agents[id] === 'busy'))
    if (typeof deployments?.count === 'number') this.#isDeploying = deployments.count > 0
    this.#update()
  }

  /**
   * Starting again while a celebration runs cancels the old timer, so the full time counts from
   * the latest start. The field must be undefined again before the update, or the mode would not
   * change back.
   */
  #celebrate(): void {
    clearTimeout(this.#celebration)
    this.#celebration = setTimeout(() => {
      this.#celebration = undefined
      this.#update()
    }, CELEBRATION_MS)
  }

  /**
   * Alternates between a pause of 2600 to just under 4800 ms and 150 ms of closed eyes. One
   * timeout is pending at a time and its handle replaces the last one, so clearing that one ends
   * the chain.
   */
  #blinkNowAndThen(): () => void {
    let timer: ReturnType<typeof setTimeout>
    const wait = () => {
      timer = setTimeout(() => blink(true), BLINK_PAUSE_MS + Math.random() * BLINK_PAUSE_SPREAD_MS)
    }
    const blink = (closed: boolean) => {
      // Modes listed in EYES_SHUT skip the blink, yet the rhythm goes on and blinking returns with
      // the next suitable mode.
      this.#blinking = closed && !EYES_SHUT.includes(this.state().mode)
      this.#update()
      if (closed) timer = setTimeout(() => blink(false), BLINK_MS)
      else wait()
    }
    wait()
    return () => clearTimeout(timer)
  }

  /** Tells only of what changed: the cursor moves all day. */
  #update(): void {
    const mode = petMode({
      fixed: this.#fixed,
      isCelebrating: this.#celebration !== undefined,
      isBusy: this.#busyTerminals.size > 0 || this.#isDeploying,
      isUserAway: this.#isUserAway,
    })
    const next = { mode, blinking: this.#blinking, pupilX: this.#pupil.x, pupilY: this.#pupil.y }
    const before = this.state()
    // Compared value by value because next is a new object on each call and would never equal the
    // old one by identity.
    if (
      next.mode === before.mode &&
      next.blinking === before.blinking &&
      next.pupilX === before.pupilX &&
      next.pupilY === before.pupilY
    ) {
      return
    }
    this.set(next)
  }
}

export function usePetState(): PetState {
  // The route is read once, when the machine is made; a later change of the hash does not alter
  // the fixed mode.
  const [machine] = useState(() => new PetStateMachine(fixedPet(readRoute(location.hash)).mode))
  useEffect(() => machine.start(), [machine])
  return useSyncExternalStore(machine.subscribe, machine.state)
}
