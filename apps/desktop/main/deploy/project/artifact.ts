import { readFileSync } from 'node:fs'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { copiedPath, type ProjectProfile } from '@kelvaron/shared'
import { entriesOf, exists, isFile, isFolder, isWithin, pathWithin, realPath, statsOf } from '../../kit/folder-look.ts'
import { keptNames } from '../remote/kept-names.ts'
import { consoleText } from './local-build.ts'
import { hasIndexHtml, hasSources, mayHoldPackages, siteFolders } from './project-folder.ts'

/** What is uploaded: one file, or all that a folder contains. */
export interface ArtifactLocation {
  readonly path: string
  readonly kind: 'file' | 'dir'
  /** The server installs them itself, for its own system. */
  readonly withoutPackages?: boolean
}

type Candidate = ArtifactLocation & { readonly at: number }

const FILE_DIRS = ['target', 'dist', 'build', 'out']
const ARTIFACT_FILE = /\.(?:jar|war|zip|tgz|tar|tar\.gz|7z|rar)$/i
/** What a build leaves beside the package that runs. */
const BY_PRODUCT = /original|sources|javadoc|-(?:plain|tests?)\.[jw]ar$/i

const NO_PACKAGE = /^(?:node_modules|frontend|backend|src|venv|temp|tmp)$/i
const PACKAGE_NAME = /^(?:deploy|release|dist|build|out|package|pkg)(?:[_-]|$)|\d{8}[-_]\d{4}/i
const PACKAGE_CONTENT = /^(?:index\.html|run\.py|requirements\.txt|app|static)$/i
const PACKAGE_FILE = /\.(?:jar|war|zip|tgz|tar|7z|rar)$/i

const VERSION_NAME = /\d{8}|[-_]\d{4}/
const SITE_PART = /^(?:assets|static|images?|css|js|fonts?)$/i

/** The newest build at the usual places. The profile says which kind is looked for first. */
export function findArtifact(root: string, profile: ProjectProfile): ArtifactLocation | undefined {
  if (!root) return undefined
  const { kind, artifactKind, artifactPath = '', buildCmd } = profile
  if (artifactKind === 'dir' && artifactPath === '.' && hasIndexHtml(root)) return { path: root, kind: 'dir' }

  const siteDirs = under(root, [
    ...siteFolders(root),
    artifactKind === 'dir' && artifactPath !== '.' ? artifactPath : '',
  ])
  const files = () => newest(filesIn(under(root, [...FILE_DIRS, artifactKind === 'file' ? artifactPath : ''])))
  const sites = () => newest(sitesIn(siteDirs))
  const packages = () => newest(packagesIn(root))
  const versions = () => newest(versionsIn(siteDirs))
  // beside the sources of what has to be built, that page is only their template
  const isBuilt = artifactKind === 'dir' || (kind !== 'unknown' && buildCmd !== undefined) || hasSources(root)
  const ownFolder = () => (isBuilt ? undefined : newest(sitesIn([root])))
  const order =
    artifactKind === 'dir'
      ? [sites, packages, versions, files, ownFolder]
      : [files, sites, packages, versions, ownFolder]
  for (const scan of order) {
    const found = scan()
    if (found) return found
  }
  return undefined
}

/** The project's own pages may be all that there is to publish, or templates of what its build makes: only its user knows. */
export function mayBeSite(projectDir: string, { artifactKind, artifactPath }: ProjectProfile): boolean {
  const isBuilt = artifactKind === 'file' || (artifactKind === 'dir' && artifactPath !== '.')
  return projectDir !== '' && !isBuilt && hasIndexHtml(projectDir) && !hasSources(projectDir)
}

function under(root: string, folders: readonly string[]): string[] {
  return [...new Set(folders.filter(Boolean))].map((folder) => join(root, folder))
}

/** Among equally old ones the first. */
function newest(candidates: readonly Candidate[]): ArtifactLocation | undefined {
  const [first, ...others] = candidates
  if (!first) return undefined
  const { path, kind } = others.reduce((best, next) => (next.at > best.at ? next : best), first)
  return { path, kind }
}

function candidate(path: string, kind: ArtifactLocation['kind'], dated = path): Candidate[] {
  const stats = statsOf(dated)
  return stats ? [{ path, kind, at: stats.mtimeMs }] : []
}

/** A program that runs only with the folder around it; the package beside that doesn't start. */
const WHOLE_PROGRAM = ['quarkus-app', 'quarkus-run.jar'] as const

function filesIn(folders: readonly string[]): Candidate[] {
  return folders.filter(mayHoldPackages).flatMap((folder) => {
    const program = join(folder, ...WHOLE_PROGRAM)
    if (exists(program)) return candidate(dirname(program), 'dir', program)
    return entriesOf(folder)
      .filter((entry) => entry.isFile && ARTIFACT_FILE.test(entry.name) && !BY_PRODUCT.test(entry.name))
      .flatMap(({ name }) => candidate(join(folder, name), 'file'))
  })
}

function sitesIn(folders: readonly string[]): Candidate[] {
  return folders.filter(hasIndexHtml).flatMap((folder) => candidate(folder, 'dir', join(folder, 'index.html')))
}

/** Whole packages that scripts put beside the sources, such as `deploy_20261020_1103`. */
function packagesIn(root: string): Candidate[] {
  return entriesOf(root)
    .filter(({ name, isFolder }) => isFolder && !name.startsWith('.') && !NO_PACKAGE.test(name))
    .filter(({ name }) => PACKAGE_NAME.test(name))
    .map(({ name }) => join(root, name))
    .filter((folder) =>
      entriesOf(folder).some(
        (entry) => PACKAGE_CONTENT.test(entry.name) || (entry.isFile && PACKAGE_FILE.test(entry.name)),
      ),
    )
    .flatMap((folder) => candidate(folder, 'dir'))
}

/** Builds that get a folder of their own each time, such as `dist/20261020`. */
function versionsIn(folders: readonly string[]): Candidate[] {
  return folders.flatMap((folder) =>
    entriesOf(folder)
      .filter(({ name, isFolder }) => isFolder && VERSION_NAME.test(name) && !SITE_PART.test(name))
      .flatMap(({ name }) => candidate(join(folder, name), 'dir')),
  )
}

const WRITTEN_DEPTH = 6
const OUTPUT = /^(?:dist|build|out|output|_site|target|release|www)$/
/** Pages for developers that a build writes as well. */
const REPORTS = /report|coverage|docs?$|test|storybook/i

/**
 * What a build has written since, however deep: in a part of the project, or below a folder with the project's name. Several
 * sites or packages may be there, and only the user knows which one is meant.
 */
export async function findWritten(
  projectDir: string,
  { kind }: ProjectProfile,
  since: number,
): Promise<ArtifactLocation[]> {
  const sites: ArtifactLocation[] = []
  const files: ArtifactLocation[] = []
  const isNew = (path: string) => (statsOf(path)?.mtimeMs ?? 0) >= since
  const look = async (folder: string, depth: number, isOutput: boolean) => {
    // a large project has tens of thousands of folders, and terminals must not wait for them
    await nextTurn()
    if (isOutput && hasIndexHtml(folder)) {
      if (isNew(join(folder, 'index.html'))) sites.push({ path: folder, kind: 'dir' })
      return
    }
    for (const { name, isFolder, isFile, isLink } of entriesOf(folder)) {
      // what it leads to has its own place, and may be the folder that we come from
      if (isLink) continue
      const path = join(folder, name)
      if (isFile && isOutput && ARTIFACT_FILE.test(name) && !BY_PRODUCT.test(name) && isNew(path)) {
        files.push({ path, kind: 'file' })
      }
      const isSkipped = name === 'node_modules' || (name.startsWith('.') && !/^\.(?:output|vite|vue)/.test(name))
      if (!isFolder || depth === 0 || isSkipped || (isOutput && REPORTS.test(name))) continue
      await look(path, depth - 1, isOutput || OUTPUT.test(name))
    }
  }
  if (projectDir) await look(projectDir, WRITTEN_DEPTH, false)
  // of several modules, the one that was packed to run has left its first form beside it
  const programs = files.filter(({ path }) => exists(`${path}.original`))
  const packages = programs.length === 1 ? programs : files
  // a Java service has its pages in it
  return /^(?:maven|gradle)$/.test(kind) || sites.length === 0 ? packages : sites
}

const LINK_DEPTH = 4

/** An upload brings along what links in a folder lead to. Answers those that lead out of the project. */
export function linksOut({ path: artifact }: ArtifactLocation, projectDir: string): { path: string; to: string }[] {
  const own = [artifact, projectDir].filter(Boolean).map(realPath).filter(Boolean)
  const kept = keptNames(artifact).map((name) => join(artifact, name))
  const look = (folder: string, depth: number): { path: string; to: string }[] =>
    entriesOf(folder).flatMap(({ name, isFolder, isLink }) => {
      const path = join(folder, name)
      if (kept.includes(path)) return []
      const to = isLink ? realPath(path) : ''
      // a folder above its own never comes to an end
      if (to && !own.some((place) => isWithin(place, to))) return [{ path, to }]
      return isFolder && !isLink && depth > 0 && name !== 'node_modules' ? look(path, depth - 1) : []
    })
  return look(artifact, LINK_DEPTH)
}

const LOG_LINES = 300
/** Names after which build scripts say where their result lies. English words aren't among them: a drive's colon follows. */
const LABELLED =
  /(?:部署包(?:位置|创建完成)?|成果物|(?:制品|产物)(?:位置|目录|路径)?|(?:生成|输出)(?:目录|路径)|发布包|deploy(?:ment)?(?:\s*(?:bundle|package))?)[^\r\n:：]{0,20}[:：]\s*(\S.*)$/i
const PACKAGE_TOKEN = /(?<!\S)(?:deploy|release|dist|package)[_-][^\s"'<>|]*/gi

/** The artefact that the build itself has named. The deepest path wins: scripts also name the folder above it. */
export function findArtifactFromBuildLog(root: string, log: string): ArtifactLocation | undefined {
  if (!root) return undefined
  const paths = log
    .split(/\r?\n/)
    .slice(-LOG_LINES)
    .flatMap((line) => [LABELLED.exec(line)?.[1] ?? '', ...(line.match(PACKAGE_TOKEN) ?? [])])
    // words may follow the path, and blanks may stand in it
    .map(cleanPath)
    .flatMap((value) => [cleanPath(value), cleanPath(value.split(/\s+/)[0] ?? '')])
    // a variable that wasn't filled in, or a path that has lost its drive
    .filter((path) => path && !path.includes('%') && (path.startsWith(root) || !/^[/\\](?!\\)/.test(path)))
    .map((path) => (isAbsolute(path) ? path : join(root, path)))
    .filter(exists)
  const depth = (path: string) => path.split(/[/\\]/).filter(Boolean).length
  const [first, ...others] = paths
  if (!first) return undefined
  return located(others.reduce((best, next) => (depth(next) > depth(best) ? next : best), first))
}

function cleanPath(text: string): string {
  return text
    .trim()
    .replace(/^[`'"]+|[`'"]+$/g, '')
    .replace(/[/\\]+$/, '')
    .replace(/[，。；;,、）)]+$/, '')
    .trim()
}

function located(path: string): ArtifactLocation {
  return { path, kind: isFolder(path) ? 'dir' : 'file' }
}

/** What the user has named: a full path, or one seen from the project. */
export function artifactAt(projectDir: string, typed: string): ArtifactLocation | undefined {
  const name = copiedPath(typed)
  if (!name) return undefined
  const path = isAbsolute(name) ? name : join(projectDir, name)
  return exists(path) ? located(path) : resolveArtifactPattern(projectDir, name)
}

const PATTERN_DEPTH = 5
const PATTERN_HITS = 200

/** The newest path of the project that matches; `*` stands for any part of a name. */
export function resolveArtifactPattern(root: string, pattern: string): ArtifactLocation | undefined {
  const names = withoutDots(pattern)
    .split(/[/\\]+/)
    .filter(Boolean)
  // what lies outside the project is nobody's build
  if (!root || names.length === 0 || names.includes('..')) return undefined
  if (!pattern.includes('*')) {
    const path = join(root, ...names)
    return exists(path) ? located(path) : undefined
  }
  const hits: Candidate[] = []
  if (names.length <= PATTERN_DEPTH) collectMatches(root, names, hits)
  return newest(hits)
}

/** `./dist` and `/dist` mean the project's `dist`; `.output` is a name. */
export function withoutDots(path: string): string {
  return path.trim().replace(/^(?:\.?[/\\])+/, '')
}

function collectMatches(folder: string, [pattern = '', ...rest]: readonly string[], hits: Candidate[]): void {
  if (hits.length > PATTERN_HITS) return
  for (const { name, isFolder } of entriesOf(folder)) {
    if (name.startsWith('.') || name === 'node_modules' || !isNameLike(name, pattern)) continue
    const path = join(folder, name)
    if (rest.length === 0) hits.push(...candidate(path, isFolder ? 'dir' : 'file'))
    else if (isFolder) collectMatches(path, rest, hits)
  }
}

function isNameLike(name: string, pattern: string): boolean {
  const [start = '', ...parts] = pattern.toLowerCase().split('*')
  const end = parts.pop()
  const text = name.toLowerCase()
  if (end === undefined) return text === start
  let at = start.length
  for (const part of parts) {
    const found = text.indexOf(part, at)
    if (found < 0) return false
    at = found + part.length
  }
  return text.startsWith(start) && text.endsWith(end) && at + end.length <= text.length
}

const SCRIPT_TEXT_LENGTH = 4000
const LISTING_LENGTH = 60

interface BuildScript {
  readonly name: string
  readonly text: string
}

/** The script that the build command starts. Those from a Chinese Windows are often GBK. */
export function readBuildScript(projectDir: string, buildCmd: string): BuildScript | undefined {
  const script = /[\w./\\-]+\.(?:bat|cmd|sh|ps1)(?![\w./\\-])/i
    .exec(buildCmd)?.[0]
    .replaceAll('\\', '/')
    .replace(/^[./]+/, '')
  if (!projectDir || !script) return undefined
  const file = pathWithin(projectDir, script)
  if (!isFile(file)) return undefined
  try {
    return { name: basename(script), text: consoleText(readFileSync(file)).slice(0, SCRIPT_TEXT_LENGTH) }
  } catch {
    return undefined
  }
}

/** The project's top level, for the language model. */
export function projectListing(projectDir: string): string {
  return entriesOf(projectDir)
    .filter(({ name }) => !['.git', 'node_modules', '.venv'].includes(name))
    .slice(0, LISTING_LENGTH)
    .map(({ name, isFolder }) => (isFolder ? `${name}/` : name))
    .join('\n')
}
