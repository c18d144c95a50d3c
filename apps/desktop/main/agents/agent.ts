import type { ProviderSwitchStatus, ProviderTemplate } from '@kelvaron/shared'
import type { DecryptedProvider, SwitchTools } from './config/agent-settings.ts'
import type { Found } from './config/found.ts'
import type { ProviderSwitchResult } from './config/switch.ts'
import type { Conversations } from './conversations.ts'
import type { Hooks } from './hooks.ts'
import type { Places } from './places.ts'
import type { ScreenRules } from './screen.ts'
import type { Turns, Used } from './turns.ts'

export interface Agent {
  /** The npm package that installs it. It also tells the agent among the running programs. */
  readonly pkg: string
  /** Without the package's own script the program is missing, and npm 12 runs scripts only on request. */
  readonly needsInstallScript?: boolean
  /** The version from which all that its folder here says was learnt, most of all how its screen looks. */
  readonly seenVersion: string
  /** In the home folder: where its own installer puts it. */
  readonly programFolder?: string
  readonly screen: ScreenRules
  readonly providers: AgentProviders
  readonly conversations: Conversations
  /** Of its slash commands, those that it takes while it works. Without this it takes any, or keeps them for later. */
  readonly commandsAtWork?: RegExp
  /** Its words before the name of a slash command that it doesn't know. Without this it takes the line for a message. */
  readonly unknownCommand?: string
  /** Lets each terminal have a process of its own. Without it all share one background server. */
  readonly ownProcessSwitch?: string
  /** Keeps it from asking at its start whether it may update itself. */
  readonly noUpdateSwitch?: string
  readonly reports?: OwnReports
  readonly hooks?: Hooks
  /** Its hooks tell of each turn. */
  readonly turns?: Turns
  /** For an agent without `turns`: what the turn has used that began after that time and ended with the words on its screen. */
  usedSince?(since: number, shown: string, cwd: string, places: Places): Promise<Used | undefined>
  /** For an agent that may not read everywhere: a copy of the file where it may. Throws where none can be made. */
  readableFile?(file: string, cwd: string, places: Places): string | undefined
}

export type AgentWord = 'working' | 'ready' | 'asking'

/** How the agent itself tells its terminal what it does. */
interface OwnReports {
  /** Its name in state reports. */
  readonly app?: string
  readonly titles?: readonly (readonly [RegExp, AgentWord])[]
}

export interface AgentProviders {
  readonly templates: readonly ProviderTemplate[]
  speaks(entry: { readonly kimiType?: string | undefined }): Protocol
  apply(tools: SwitchTools, entry: DecryptedProvider): ProviderSwitchResult | Promise<ProviderSwitchResult>
  restore(tools: SwitchTools): ProviderSwitchResult | Promise<ProviderSwitchResult>
  status(tools: SwitchTools): ProviderSwitchStatus
  find(places: Places): Found | undefined
  /** What keeps a switch from having any effect here, as the user is told. */
  obstacle?(places: Places): string | undefined
  /** For an agent that reads its settings again while it runs, and takes others for one terminal alone. */
  readonly ownSettings?: OwnSettings
  /**
   * Environment variables that the agent prefers to its files. Exported in a user's shell, they would mix another
   * provider with the one that is on.
   */
  readonly shellVariables?: readonly string[]
  /** Two of them, and the address to which the agent sends the first one where nothing names another. */
  readonly shellKey?: ShellKey
}

export interface ShellKey {
  readonly key: string
  readonly address: string
  readonly usualAddress: string
}

interface OwnSettings {
  /** The agent's settings file, which it reads again while it runs. */
  file(places: Places): string
  /** As which processes the agent itself has noted that it runs, whatever its program is called. Some may have ended. */
  notedProcesses(places: Places): ReadonlySet<number>
  /** The second step of the way back: no agent runs any more that has read the provider's settings. */
  finishRestore(tools: SwitchTools): void
  /** Stands before the settings file's name. */
  readonly option: string
  /** What has to stand in the file for a certain provider. Throws where it would be of no use. */
  content(entry: DecryptedProvider): string
}

/** In which form the agent asks a model, and whether it puts `/v1` before the path. */
export interface Protocol {
  readonly form: 'messages' | 'responses' | 'chat/completions' | 'generateContent'
  readonly addsVersion: 'always' | 'where missing' | 'never'
}
