export type { AskedModel, ModelQuestion } from './language-model.ts'
export {
  type Fault,
  type LocalCloud,
  type LocalCloudOptions,
  startLocalCloud,
} from './local-cloud.ts'
export type { Frame, Registration, Relay } from './relay.ts'
export { findRunningCloud } from './running-cloud.ts'
export type { CloudRequest } from './sections.ts'
export type { CloudUser } from './state.ts'
