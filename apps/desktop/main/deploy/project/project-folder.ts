import { join } from 'node:path'
import { exists, isFile } from '../../kit/folder-look.ts'
import { isProgram, manifestOf } from '../remote/kept-names.ts'

/** A folder with a start page is a site that can be uploaded as it is. */
export function hasIndexHtml(folder: string): boolean {
  return isFile(join(folder, 'index.html'))
}

/** Of what is compiled, or made into pages: a start page beside them is their template. */
const SOURCES = ['go.mod', 'Cargo.toml', '_config.yml', 'hugo.toml', 'mkdocs.yml', 'CMakeLists.txt']
export const hasSources = (root: string) => SOURCES.some((name) => exists(join(root, name)))

/** In a built site, an archive is there for its visitors. */
export const mayHoldPackages = (folder: string) => !hasIndexHtml(folder)

/** By a dependency's name: the framework, and the folder that its build fills. */
export const FRAMEWORKS = [
  ['vite', 'Vite', 'dist'],
  ['next', 'Next', 'out'],
  ['nuxt', 'Nuxt', '.output/public'],
  ['nuxt3', 'Nuxt', '.output/public'],
  ['@angular/core', 'Angular', 'dist'],
  ['react-scripts', 'CRA', 'build'],
  ['vue', 'Vue', 'dist'],
  ['react', 'React', 'dist'],
] as const

/** Folders of a project that may hold a built static site, the likeliest first. */
const SITE_FOLDERS = ['dist', 'build', 'out', '.output/public', '_site'] as const

/**
 * What lies in `public` is a site of its own, or the part of a program that this shows to browsers, or the template that a
 * framework fills in. `npm start` runs a program: by a script, or `server.js` without one.
 */
export function siteFolders(root: string): readonly string[] {
  const needs = manifestOf(root)
  const isTemplate = FRAMEWORKS.some(([name]) => needs.dependencies?.[name] || needs.devDependencies?.[name])
  return isProgram(root) || isTemplate ? SITE_FOLDERS : [...SITE_FOLDERS, 'public']
}
