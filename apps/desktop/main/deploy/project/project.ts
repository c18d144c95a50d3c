import { join } from 'node:path'
import { type BuildCmdOption, compareNames, type ProjectProfile, shellWord } from '@kelvaron/shared'
import { entriesOf, exists, isFolder } from '../../kit/folder-look.ts'
import { packageProfile, UNBUILT_SITE } from './package-profile.ts'
import { hasIndexHtml, hasSources, mayHoldPackages, siteFolders } from './project-folder.ts'

/** Where builds leave packages. */
const PACKAGE_DIRS = ['dist', 'build', 'out', 'target']
const PACKAGE = /\.(?:zip|tar|tgz|tar\.gz|7z|rar)$/i

/** A dash at the beginning would make a switch of it. */
const SCRIPT = /^[^-].*\.(?:bat|cmd|sh|ps1|py)$/i
const BUILD_WORDS = /build|deploy|package|release|dist|compile|make/i
const ROOT_BUILD_SCRIPTS = ['build.bat', 'build.cmd', 'build.sh', 'build.ps1', 'build.py']
const BUILD_SCRIPT_LIMIT = 8
const SCRIPT_LIMIT = 40

const UNKNOWN: ProjectProfile = { kind: 'unknown', label: '没识别出来', artifactKind: 'unknown', evidence: [] }

/** What kind of project a folder holds, how it is built and what that makes. Reads only; what can't be read isn't there. */
export function detectProjectProfile(root: string): ProjectProfile {
  if (!root) return UNKNOWN
  if (!isFolder(root)) return { ...UNKNOWN, isMissing: true }
  const profile = refineArchiveArtifact(root, detectProjectProfileBase(root))
  const scriptOptions = scanScriptOptions(root)
  return scriptOptions.length > 0 ? { ...profile, scriptOptions } : profile
}

/** One line for logs and questions; empty for a project that wasn't recognised. */
export function profileSummary({ kind, label, buildCmd, artifactHint }: ProjectProfile): string {
  if (kind === 'unknown') return ''
  return [`识别为 ${label}`, buildCmd && `构建命令 ${buildCmd}`, artifactHint && `产物 ${artifactHint}`]
    .filter(Boolean)
    .join(' · ')
}

function detectProjectProfileBase(root: string): ProjectProfile {
  const has = (name: string) => exists(join(root, name))
  if (has('package.json')) return packageProfile(root, findBuildScriptOptions(root), findSite(root))
  if (has('pom.xml') || has('mvnw') || has('mvnw.cmd')) return mavenProfile(has)
  if (has('build.gradle') || has('build.gradle.kts')) return gradleProfile(has)
  const scripts = scriptProfile(root, ROOT_BUILD_SCRIPTS.filter(has))
  if (scripts) return scripts
  const python = ['pyproject.toml', 'requirements.txt'].find(has)
  if (python) return { kind: 'python', label: 'Python', artifactKind: 'unknown', evidence: [python] }
  if (has('Dockerfile')) {
    return { kind: 'docker', label: 'Docker 镜像（服务器侧构建）', artifactKind: 'unknown', evidence: ['Dockerfile'] }
  }
  return hasIndexHtml(root) && !hasSources(root)
    ? { ...UNBUILT_SITE, evidence: ['根目录 index.html（纯静态站点）'] }
    : UNKNOWN
}

function findSite(root: string): string | undefined {
  return siteFolders(root).find((folder) => hasIndexHtml(join(root, folder)))
}

function mavenProfile(has: (name: string) => boolean): ProjectProfile {
  const tool = has('mvnw.cmd') ? 'mvnw.cmd' : has('mvnw') ? './mvnw' : 'mvn'
  return {
    kind: 'maven',
    label: 'Java（Maven）',
    buildCmd: `${tool} -DskipTests package`,
    buildCmdOptions: [
      { cmd: `${tool} -DskipTests package`, note: '跳过测试打包（最快）' },
      { cmd: `${tool} -DskipTests clean package`, note: '先 clean 再打包（依赖/资源有改动时）' },
      { cmd: `${tool} package`, note: '带测试打包（慢，但会跑单测）' },
    ],
    artifactKind: 'file',
    artifactPath: 'target',
    artifactHint: 'target/ 下的 jar 包',
    evidence: [has('pom.xml') ? 'pom.xml' : 'mvnw'],
  }
}

function gradleProfile(has: (name: string) => boolean): ProjectProfile {
  const tool = has('gradlew.bat') ? 'gradlew.bat' : has('gradlew') ? './gradlew' : 'gradle'
  return {
    kind: 'gradle',
    label: 'Java（Gradle）',
    buildCmd: `${tool} bootJar`,
    buildCmdOptions: [
      { cmd: `${tool} bootJar`, note: '打可执行 bootJar（跳过测试）' },
      { cmd: `${tool} bootJar -x test`, note: '显式跳过测试' },
      { cmd: `${tool} build`, note: '完整构建（含测试）' },
    ],
    artifactKind: 'file',
    artifactPath: 'build/libs',
    artifactHint: 'build/libs 下的 jar 包',
    evidence: ['build.gradle'],
  }
}

/** A project that is built by a script of its own. */
function scriptProfile(root: string, rootScripts: readonly string[]): ProjectProfile | undefined {
  const own = rootScripts.map((name) => ({ cmd: scriptCommand(name), note: '根目录构建脚本' }))
  const alike = findBuildScriptOptions(root).filter(({ cmd }) => !own.some((option) => option.cmd === cmd))
  const buildCmdOptions = [...own, ...alike]
  const buildCmd = buildCmdOptions[0]?.cmd
  if (!buildCmd) return undefined

  const site = findSite(root)
  const siteHint = site && `${site}/ 目录（静态站点，整目录上传）`
  const hasArchive = ['target', 'dist', 'build'].some(
    (folder) =>
      mayHoldPackages(join(root, folder)) &&
      entriesOf(join(root, folder)).some(({ name }) => /\.(?:jar|war|zip|tgz)$/.test(name)),
  )
  const found = {
    label: '构建脚本项目',
    buildCmd,
    buildCmdOptions,
    evidence: [rootScripts.join('、') || buildCmd],
  }
  if (hasArchive) {
    const artifactHint = siteHint ?? '构建脚本产出的 jar/war/zip'
    return { ...found, kind: 'maven', artifactKind: 'file', artifactPath: 'target', artifactHint }
  }
  if (site) return { ...found, kind: 'frontend', artifactKind: 'dir', artifactPath: site, artifactHint: siteHint }
  return { ...found, kind: 'unknown', artifactKind: 'unknown' }
}

/** The name is one word of it, whatever it contains. */
function scriptCommand(name: string): string {
  const file = process.platform !== 'win32' ? shellWord(name) : /[\s&^()]/.test(name) ? `"${name}"` : name
  return /\.py$/i.test(name) ? `python ${file}` : file
}

function findBuildScriptOptions(root: string): BuildCmdOption[] {
  return entriesOf(root)
    .filter(({ name }) => SCRIPT.test(name) && BUILD_WORDS.test(name))
    .slice(0, BUILD_SCRIPT_LIMIT)
    .map(({ name }) => ({ cmd: scriptCommand(name), note: '项目里的构建脚本' }))
}

/** Also offered for projects that weren't recognised. */
function scanScriptOptions(root: string): BuildCmdOption[] {
  return entriesOf(root)
    .filter(({ name, isFile }) => isFile && SCRIPT.test(name))
    .map(({ name }) => name)
    .sort(compareNames)
    .slice(0, SCRIPT_LIMIT)
    .map((name) => ({
      cmd: scriptCommand(name),
      note: /\.py$/i.test(name) ? '项目里的 Python 脚本' : '项目里的可执行脚本',
    }))
}

/** A package that the build has left says more than any convention. */
function refineArchiveArtifact(root: string, profile: ProjectProfile): ProjectProfile {
  if (profile.artifactKind === 'file') return profile
  for (const folder of PACKAGE_DIRS.filter((name) => mayHoldPackages(join(root, name)))) {
    const found = entriesOf(join(root, folder)).find(({ name, isFile }) => isFile && PACKAGE.test(name))
    if (!found) continue
    return {
      ...profile,
      artifactKind: 'file',
      artifactPath: folder,
      artifactHint: `${folder}/ 下的压缩包 ${found.name}（名称含时间戳：上传到服务器后需要解压/改名）`,
      evidence: [...profile.evidence, `发现压缩包产物 ${found.name}`],
    }
  }
  return profile
}
