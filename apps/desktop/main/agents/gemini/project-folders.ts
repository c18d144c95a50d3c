import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { DAY_MS, sameFolder } from '@kelvaron/shared'
import { entriesOf, isWithin, readPlainFile, readText, realPath, statsOf } from '../../kit/folder-look.ts'
import { realFolder } from '../conversations.ts'
import type { Places } from '../places.ts'
import { filesOf } from './provider-switch.ts'

const KEPT_MS = 7 * DAY_MS

/** Where Gemini keeps what belongs to a project. On Linux two may differ in the case of their letters only. */
export function projectFolders(cwd: string, places: Places): readonly string[] {
  const all = join(dirname(filesOf(places).geminiSettings), 'tmp')
  const folder = realFolder(cwd)
  return entriesOf(all)
    .map(({ name }) => join(all, name))
    .filter((project) => sameFolder(readText(join(project, '.project_root')), folder))
}

/** Its tools read nothing outside the project but what lies in these folders. Nobody else clears the copies away. */
export function readableFile(file: string, cwd: string, places: Places): string | undefined {
  const [project] = projectFolders(cwd, places)
  // in the project it may be there to be changed
  if (!project || isWithin(realFolder(cwd), realPath(file))) return undefined
  const folder = join(project, 'attachments')
  mkdirSync(folder, { recursive: true })
  for (const copy of entriesOf(folder).map(({ name }) => join(folder, name))) {
    if (Date.now() - (statsOf(copy)?.mtimeMs ?? 0) > KEPT_MS) rmSync(copy, { force: true })
  }
  const copy = join(folder, basename(file))
  // one that Windows copies keeps its old date, and the next call would clear it away
  writeFileSync(copy, readPlainFile(file))
  return copy
}
