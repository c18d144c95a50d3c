import type { DeployBackup, DeployProgressEvent, DeployServer, DeployTarget, DeployVersion } from '@kelvaron/shared'

/** What one run works on, and how it tells of it. */
export interface RunOrder {
  readonly target: DeployTarget
  readonly server: DeployServer
  /** Each event, `done` at the end. */
  readonly emit: (event: DeployProgressEvent) => void
  /** How far the run has come that is stopped now, and what that means for the site. */
  readonly interruption: (why: string) => string
  /** 0: questions stay open for ever. */
  readonly questionTimeoutMs: number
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
