import type { CliRuntimesAnswer } from '../providers.ts'
import { flag, maybe, record } from '../readers.ts'
import { type Outcome, request } from './rows.ts'

/** The agents' own programs: which are installed, and where to get them. */
export const agentProgramRows = {
  /** `refresh` looks again instead of answering what was found lately. */
  cliProviderRuntimes: request<CliRuntimesAnswer>()(maybe(record({ refresh: maybe(flag) }))),
  cliProviderOpenNodeDownload: request<Outcome & { readonly url?: string }>()(maybe(record({ mirror: maybe(flag) }))),
}
