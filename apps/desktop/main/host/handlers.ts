import type { BridgeFamilies, BridgeFamily, FamilyHandlers } from '@kelvaron/shared'
import type { HostWindow } from './host.ts'

/** What a room answers the pages: `Handlers<'tasks'>` has one handler for each method in the rows of tasks. */
export type Handlers<Family extends BridgeFamily> = FamilyHandlers<BridgeFamilies[Family], HostWindow>
