import { type LooseRecord, request } from './rows.ts'

/** The agents' own programs: which are installed, and where to get them. */
export const agentProgramRows = {
  cliProviderRuntimes: request<LooseRecord>()(),
}
