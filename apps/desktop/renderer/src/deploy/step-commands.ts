/** What a card makes the server do. */
export interface StepCommands {
  readonly commands: string[]
  /** One for each command; empty where there is none. */
  readonly notes: string[]
  /** Only of an upload: where the build goes. */
  readonly uploadPath?: string
}
