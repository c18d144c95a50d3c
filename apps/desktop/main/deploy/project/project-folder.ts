import { join } from 'node:path'
import { isFile } from '../../kit/folder-look.ts'

/** A folder with a start page is a site that can be uploaded as it is. */
export function hasIndexHtml(folder: string): boolean {
  return isFile(join(folder, 'index.html'))
}
