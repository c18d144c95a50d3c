import { type DeployState, deployState, read } from '@kelvaron/shared'
import { OWNER_ONLY } from '../kit/atomic-write.ts'
import { JsonStore } from '../kit/json-store.ts'
import { logOf } from '../kit/log.ts'

const log = logOf('DeployLocal')

/**
 * The servers and targets as the deployment centre has told them last, so that the phone can see and start them while no
 * page is open. The pages own them; this is a copy that is replaced whole.
 */
export class LocalDeployState {
  readonly #store: JsonStore<DeployState>

  constructor(file: string) {
    this.#store = new JsonStore<DeployState>({
      file,
      name: '[DeployLocal]',
      parse: (content) => {
        const state = read(deployState, content ?? {})
        if (!state) throw new Error('no lists of servers and targets')
        return state
      },
      isCompact: true,
      mode: OWNER_ONLY,
    })
    const { servers, targets } = this.#store.value
    log.info(`loaded ${servers.length} servers / ${targets.length} targets`)
  }

  /** False: it holds for now, but could not be written. */
  setLocalDeployState(next: DeployState): boolean {
    this.#store.set(next)
    return this.#store.flush()
  }

  getLocalDeployState(): DeployState {
    return this.#store.value
  }

  dispose(): void {
    this.#store.flush()
  }
}
