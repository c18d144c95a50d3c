import type { Host } from '../host.ts'
export declare class ElectronHost {
  constructor()
}
export interface ElectronHost extends Host {}
