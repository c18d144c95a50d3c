import { join } from 'node:path'
import { maybe, openRecord, read, tableOf, text } from '@kelvaron/shared'
import { isFile, readJsonFile } from '../../kit/folder-look.ts'

/** A folder with a start page is a site that can be uploaded as it is. */
export function hasIndexHtml(folder: string): boolean {
  return isFile(join(folder, 'index.html'))
}

/** Folders of a project that may hold a built static site, the likeliest first. */
const SITE_FOLDERS = ['dist', 'build', 'out', '.output/public'] as const

/** What lies in `public` is a site of its own, or the part of a program that this shows to browsers. */
export function siteFolders(root: string): readonly string[] {
  return isNodeProgram(root) ? SITE_FOLDERS : [...SITE_FOLDERS, 'public']
}

const manifest = openRecord({ main: maybe(text), scripts: maybe(tableOf(text)) })

/** `npm start` runs it: by a script, or `server.js` without one. */
function isNodeProgram(root: string): boolean {
  const { main, scripts } = read(manifest, readJsonFile(join(root, 'package.json'))) ?? {}
  return Boolean(scripts?.start) || ['server.js', main].some((file) => file && isFile(join(root, file)))
}
