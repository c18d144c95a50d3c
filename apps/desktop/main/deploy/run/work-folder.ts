import { shellWord } from '@kelvaron/shared'

/** What stands before a command so that it runs there from anywhere. */
export function enter(folder: string): string {
  return folder && `cd ${shellWord(folder)} && `
}
