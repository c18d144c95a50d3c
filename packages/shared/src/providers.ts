import { CLI_KINDS, type CliKind, factsOf } from './agents/agents.ts'
import { splitModelDecl } from './endpoints.ts'
import {
  amount,
  filledText,
  maybe,
  oneOf,
  otherwise,
  type ReadBy,
  record,
  tableOf,
  text,
  textOrEmpty,
  trimmedText,
} from './readers.ts'

export const cliKind = oneOf(...CLI_KINDS)

/** What the agent's own files say about our last switch. */
export type ProviderSwitchStatus = 'active' | 'external' | 'off'

const providerSource = record({
  tool: oneOf('cc-switch', 'local-config'),
  id: maybe(text),
  appType: maybe(oneOf('claude', 'codex')),
})
export type ProviderSource = ReadBy<typeof providerSource>

/** Only an agent that asks for several models understands a context window behind a name; others would ask for it. */
export function modelNameFor(cli: CliKind, model: string): string {
  const { base, decl } = splitModelDecl(model)
  return factsOf(cli).providers.tiers ? base + decl : base
}

/** What makes or changes an entry. */
export const providerInput = record({
  id: maybe(text),
  cli: cliKind,
  name: maybe(trimmedText),
  baseUrl: maybe(trimmedText),
  model: maybe(trimmedText),
  kimiType: maybe(text),
  kimiMaxContext: maybe(amount),
  aliasModels: maybe(tableOf(text)),
  source: maybe(providerSource),
  apiKeyPlain: maybe(trimmedText),
})
export type ProviderInput = ReadBy<typeof providerInput>

/** What is known of an entry beside its key. */
export const providerFacts = record({
  id: filledText,
  cli: cliKind,
  name: otherwise(trimmedText, ''),
  baseUrl: otherwise(trimmedText, ''),
  model: otherwise(trimmedText, ''),
  kimiType: maybe(text),
  kimiMaxContext: maybe(amount),
  aliasModels: maybe(tableOf(text)),
  source: maybe(providerSource),
  createdAt: textOrEmpty,
  updatedAt: textOrEmpty,
})

/** A provider entry as pages and the phone see it: whether it has a key, never the key. */
export type ProviderPublicView = ReadBy<typeof providerFacts> & { readonly hasKey: boolean }

/** A vendor from which a new entry can start. */
export interface ProviderTemplate {
  readonly key: string
  readonly label: string
  /** Empty: the user types it. */
  readonly baseUrl: string
  readonly model: string
  /** Where the vendor's keys are made. */
  readonly apiKeyUrl?: string
  readonly hint: string
  readonly kimiType?: string
}

export interface ProviderListAnswer {
  readonly providers: readonly ProviderPublicView[]
  readonly state: Readonly<Record<CliKind, { readonly activeId: string | null; readonly status: ProviderSwitchStatus }>>
  /** Per agent that uses another endpoint than its own: that address. */
  readonly live: Readonly<Partial<Record<CliKind, string>>>
  readonly liveProviderId: Readonly<Record<CliKind, string | null>>
  readonly templates: Readonly<Record<CliKind, readonly ProviderTemplate[]>>
  /** What keeps a switch from having any effect on this computer. */
  readonly obstacles: Readonly<Partial<Record<CliKind, string>>>
  readonly safeStorageAvailable: boolean
}

/** What a switch of an agent's provider answers. `detail` is for the user, also after a failure. */
export interface ProviderSwitchAnswer {
  readonly ok: boolean
  readonly detail: string
  /** Its end: what else the user should know. */
  readonly also?: string
  readonly cli?: CliKind
  readonly status?: ProviderSwitchStatus
  /** Whether the model answers, where that was asked for too. It never undoes the switch. */
  readonly preflight?: {
    readonly ok: boolean
    readonly model?: string
    readonly detail: string
    /** The gateway's own trouble, likely over soon. */
    readonly transient: boolean
  }
  /** While its model was asked, the agent was switched again or got its own settings back. */
  readonly isPast?: boolean
}

/** One request of a connection test. The key stands nowhere in it. */
export interface ProviderRequestAttempt {
  readonly method: 'GET' | 'POST'
  readonly url: string
  /** null: no answer came. */
  readonly status: number | null
  readonly ms: number
  readonly snippet?: string
  readonly body?: string
  readonly error?: string
}

export interface ModelProbeResult {
  readonly url: string
  readonly names: readonly string[]
  readonly count: number
  readonly sample: readonly string[]
  readonly status: number | null
  readonly error?: string
}

export interface ProviderTestResult {
  readonly ok: boolean
  readonly detail: string
  readonly attempts: readonly ProviderRequestAttempt[]
  readonly models?: ModelProbeResult
  readonly transient?: boolean
}

export interface ModelListResult {
  readonly ok: boolean
  readonly models: readonly string[]
  readonly via?: string
  readonly error?: string
}

export interface BalanceResult {
  readonly ok: boolean
  /** For example ¥ 12.34. */
  readonly text?: string
  readonly via?: string
  readonly error?: string
  readonly tried?: readonly string[]
}

/** An entry that another tool has, without its key. */
export interface CcSwitchCandidate {
  readonly source: ProviderSource
  readonly cli: CliKind
  readonly name: string
  readonly baseUrl: string
  readonly model: string
  readonly hasKey: boolean
  readonly aliasCount: number
  readonly ccSwitchCurrent: boolean
  readonly notes?: string
  readonly imported: boolean
}

export interface CcSwitchScan {
  readonly available: boolean
  /** Why the other tool's database can't be read. `no-db`: the tool isn't used here, which is nothing to tell. */
  readonly code?: 'no-db' | 'busy' | 'schema' | 'error'
  readonly reason?: string
  readonly skipped: readonly CcSwitchRefusal[]
  readonly dismissed: readonly string[]
  readonly candidates: readonly CcSwitchCandidate[]
}

/** What an agent's own files hold now and no entry has yet. */
export interface LocalConfigCandidate {
  readonly cli: CliKind
  readonly key: string
  readonly name: string
  readonly baseUrl: string
  readonly model: string
  readonly hasKey: boolean
  readonly aliasCount: number
}

/** A row of another tool that gave no entry, and why. */
export interface CcSwitchRefusal {
  readonly name: string
  readonly appType: string
  readonly why: string
}

export interface CcSwitchImportResult {
  readonly ok: boolean
  /** The other tool's database can't be read. */
  readonly error?: string
  /** Why the import on first use had nothing to do. */
  readonly reason?: 'already-imported' | 'store-not-empty' | 'no-candidates'
  readonly created: number
  readonly kept: number
  readonly skipped: readonly CcSwitchRefusal[]
  readonly failed: readonly CcSwitchRefusal[]
}

/** What became of the agents' own configurations: an entry each, unless there was one. */
export interface LocalImportResult {
  readonly ok: boolean
  readonly created: number
  readonly kept: number
  readonly failed: readonly { readonly cli: CliKind | '-'; readonly why: string }[]
}

export interface ProviderExportResult {
  readonly ok: boolean
  readonly canceled: boolean
  readonly error?: string
  readonly filePath?: string
  readonly count?: number
  /** Entries whose key doesn't open on this machine: they are in the file without it. */
  readonly unreadableKeys?: number
}

export interface ProviderImportResult {
  readonly ok: boolean
  readonly canceled: boolean
  readonly error?: string
  readonly imported: number
  /** Entries that were here already. */
  readonly skipped: number
  readonly failed: readonly { readonly name: string; readonly why: string }[]
}

/** An agent's program, and the commands that install it. */
export interface CliRuntime {
  readonly cli: CliKind
  readonly command: string
  readonly pkg: string
  readonly installCommand: string
  /** Empty where no mirror is set. */
  readonly mirrorInstallCommand: string
  readonly mirrorConfigCommand: string
  readonly configTarget: string
  readonly installed: boolean
  /** The file that was found. */
  readonly via?: string
}

export interface NodeDownloadInfo {
  readonly url: string
  readonly source: 'lts-installer' | 'download-page'
  readonly version?: string
  readonly mirrorUrl?: string
  readonly mirrorVersion?: string
}

export interface CliRuntimesAnswer {
  readonly runtimes: readonly CliRuntime[]
  readonly npmAvailable: boolean
  readonly nodeDownload: NodeDownloadInfo | null
  readonly error?: string
}
