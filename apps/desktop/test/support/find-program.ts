import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Ordinary users don't look there for the programs of servers. */
const SERVERS = ['/usr/sbin', '/sbin']

/** Not every machine has all shells, nor a server to log in to. */
export function findProgram(name: string): string | undefined {
  const folders = [...(process.env.PATH ?? '').split(delimiter), ...SERVERS]
  return folders.map((folder) => join(folder, name)).find((path) => existsSync(path))
}
