import { basename, join } from 'node:path'
import { entriesOf, exists, isFile, readText } from '../../kit/folder-look.ts'
import { isProgram, manifestOf } from '../remote/kept-names.ts'

/** Only a tool makes a page of these: a header or tags for it, a place for its values, or a program that no browser reads. */
const TEMPLATE = /^\uFEFF?---\r?\n|\{%|<%|%[A-Z]+_URL%|<script\b[^>]+\bsrc=["']?[^"'>\s]+\.(?:tsx?|jsx|vue|svelte)\b/
/** A place for what a program will draw, and no program yet. */
const WITHOUT_PROGRAM = /^(?![\s\S]*<script)[\s\S]*<div id=["']?(?:root|app)["']?>\s*<\/div>/i
/** A page that has its programs in it is longer, and may hold anything. */
const TEMPLATE_LENGTH = 20_000

/** A folder with a start page is a site that can be uploaded as it is. */
export function hasIndexHtml(folder: string): boolean {
  const page = join(folder, 'index.html')
  if (!isFile(page)) return false
  const text = readText(page)
  return text.length > TEMPLATE_LENGTH || !(TEMPLATE.test(text) || WITHOUT_PROGRAM.test(text))
}

/** Of what is compiled, or made into pages: a start page beside them is their template. */
const SOURCES = [
  ...['go.mod', 'Cargo.toml', '_config.yml', 'hugo.toml', 'mkdocs.yml', 'CMakeLists.txt'],
  // in one of several parts of a project, which has its tools above them
  ...['vite.config.ts', 'vite.config.js'],
]
export const hasSources = (root: string) => SOURCES.some((name) => exists(join(root, name)))

/**
 * In a built site, an archive is there for its visitors. Each language may have a folder of its own; in `target`, such a one
 * is what Maven has packed.
 */
export const mayHoldPackages = (folder: string) =>
  basename(folder) === 'target' ||
  (!hasIndexHtml(folder) &&
    !entriesOf(folder).some(({ name, isFolder }) => isFolder && hasIndexHtml(join(folder, name))))

/** By a dependency's name: the framework, and the folder that its build fills. */
export const FRAMEWORKS = [
  ['vite', 'Vite', 'dist'],
  ['next', 'Next', 'out'],
  ['nuxt', 'Nuxt', '.output/public'],
  ['nuxt3', 'Nuxt', '.output/public'],
  ['@angular/core', 'Angular', 'dist'],
  ['react-scripts', 'CRA', 'build'],
  ['gatsby', 'Gatsby', 'public'],
  ['astro', 'Astro', 'dist'],
  ['@11ty/eleventy', 'Eleventy', '_site'],
  ['parcel', 'Parcel', 'dist'],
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
