import type { DeployBackup, DeployServer, DeployTarget, DeployVersion } from '@kelvaron/shared'
import type { DeployRunContext } from '../remote/transport.ts'

/** What one run works on, and how it tells of it. */
export interface RunOrder {
  /** Is told everything, `done` at the end. */
  readonly run: DeployRunContext
  readonly target: DeployTarget
  readonly server: DeployServer
  /** How far the run has come that is stopped now, and what that means for the site. */
  readonly interruption: (why: string) => string
  /** How the last whole version comes back, where what is on the server has failed half-way since. */
  readonly lastWhole: readonly string[]
  /** How all that earlier runs have copied comes back. */
  readonly copies: readonly string[]
}

export interface RollbackVersion
  extends Pick<DeployVersion, 'id' | 'key'>,
    Pick<DeployBackup, 'restores' | 'files' | 'left'> {
  /** The marks of all versions that this computer has published: several configurations may share a folder. */
  readonly known?: readonly string[] | undefined
}
