import { event, request } from './rows.ts'

export interface DeployActivity {
  readonly count: number
  /** The first run has just begun. */
  readonly changed: boolean
}

export const deploymentRows = {
  deployActiveGet: request<DeployActivity>()(),
  onDeployActive: event<DeployActivity>(),
}
