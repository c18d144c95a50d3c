import { accountRows } from './account.ts'
import { agentProgramRows } from './agent-programs.ts'
import { appRows } from './app.ts'
import { attachmentRows } from './attachments.ts'
import { attentionRows } from './attention.ts'
import { deployRows } from './deploy.ts'
import { phoneAppRows } from './phone-app.ts'
import { planRows } from './plans.ts'
import { projectRows } from './projects.ts'
import { providerToolRows } from './provider-tools.ts'
import { providerRows } from './providers.ts'
import { reportRows } from './reports.ts'
import type { BridgeRow, EventRow, MessageRow, PageSide, RequestRow } from './rows.ts'
import { settingRows } from './settings.ts'
import { taskWindowRows } from './task-windows.ts'
import { taskRows } from './tasks.ts'
import { terminalRows } from './terminals.ts'
import { updateRows } from './updates.ts'
import { windowRows } from './windows.ts'

/**
 * Everything that pages and the main process say to each other, family by family. The object `window.kelvaron`, the
 * handlers of the main process and the types on both sides come from here; a method's name is its channel's name.
 */
export const bridgeFamilies = {
  app: appRows,
  windows: windowRows,
  settings: settingRows,
  account: accountRows,
  phoneApp: phoneAppRows,
  terminals: terminalRows,
  attention: attentionRows,
  tasks: taskRows,
  taskWindows: taskWindowRows,
  projects: projectRows,
  plans: planRows,
  providers: providerRows,
  providerTools: providerToolRows,
  agentPrograms: agentProgramRows,
  attachments: attachmentRows,
  reports: reportRows,
  deploy: deployRows,
  updates: updateRows,
}

export type BridgeFamilies = typeof bridgeFamilies
export type BridgeFamily = keyof BridgeFamilies

type AllOf<Union> = (Union extends unknown ? (part: Union) => void : never) extends (part: infer All) => void
  ? All
  : never

type BridgeTable = AllOf<BridgeFamilies[BridgeFamily]>
export type BridgeMethod = keyof BridgeTable

/** The rows of all families. */
export const bridgeTable = Object.assign({}, ...Object.values(bridgeFamilies)) as Readonly<
  Record<BridgeMethod, BridgeRow>
>

type MethodsOfKind<Row> = {
  [Method in BridgeMethod]: BridgeTable[Method] extends Row ? Method : never
}[BridgeMethod]

export type RequestMethod = MethodsOfKind<RequestRow>
export type MessageMethod = MethodsOfKind<MessageRow>
export type EventMethod = MethodsOfKind<EventRow>

/** What a request answers. */
export type AnswerOf<Method extends RequestMethod> =
  BridgeTable[Method] extends RequestRow<infer _Args, infer Answer> ? Answer : never

/** What an event carries. */
export type ValueOf<Method extends EventMethod> = BridgeTable[Method] extends EventRow<infer Value> ? Value : never

/** The object `window.kelvaron` of every page. */
export type PageBridge = { readonly [Method in BridgeMethod]: PageSide<BridgeTable[Method]> }
