export type Environment = Readonly<Record<string, string | undefined>>

/** Where an agent keeps its files: in the home folder, unless a variable of its own names another place. */
export interface Places {
  readonly home: string
  readonly environment: Environment
}
