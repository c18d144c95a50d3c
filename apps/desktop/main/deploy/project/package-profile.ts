import { join } from 'node:path'
import type { BuildCmdOption, ProjectProfile } from '@kelvaron/shared'
import { exists } from '../../kit/folder-look.ts'
import { manifestOf } from '../remote/kept-names.ts'
import { FRAMEWORKS, hasIndexHtml, hasSources } from './project-folder.ts'

/** Names of scripts that build, the likeliest first. */
const BUILD_SCRIPT_ORDER = [
  'build',
  'build:prod',
  'build:production',
  'build:company',
  'build-only',
  'dist',
  'compile',
  'package',
  'make',
]

const LOCK_FILES = [
  ['pnpm-lock.yaml', 'pnpm'],
  ['yarn.lock', 'yarn'],
  ['bun.lockb', 'bun'],
] as const

/** The project's own folder is a site, ready to be uploaded. */
export const UNBUILT_SITE = {
  kind: 'frontend',
  label: '静态站点（无需构建）',
  artifactKind: 'dir',
  artifactPath: '.',
  artifactHint: '项目根目录 —— 纯静态站点（无编译步骤），整目录上传到服务器',
} as const

/** A project with a `package.json`. `site` is the folder that holds a built site already. */
export function packageProfile(
  root: string,
  scriptFiles: readonly BuildCmdOption[],
  site: string | undefined,
): ProjectProfile {
  const { scripts = {}, dependencies, devDependencies } = manifestOf(root)
  const needs: Readonly<Record<string, string>> = { ...dependencies, ...devDependencies }
  const { manager, buildCmd, options } = buildCommands(root, scripts)
  const entry = buildCmd ? `package.json scripts.build（${manager}）` : 'package.json（无 build 脚本）'
  const buildCmdOptions = [...options, ...scriptFiles]
  const built = { kind: 'frontend', buildCmd, buildCmdOptions } as const

  const [, framework, usual] = FRAMEWORKS.find(([name]) => needs[name]) ?? []
  if (framework) {
    const actual = hasIndexHtml(join(root, usual)) ? usual : site
    const folder = actual ?? usual
    const how = !actual ? '框架约定，构建后生成' : actual === usual ? '含 index.html' : '含 index.html，按实际产物'
    return {
      ...built,
      label: `前端（${framework === 'Vite' && needs.vue ? 'Vite + Vue' : framework}）`,
      artifactKind: 'dir',
      artifactPath: folder,
      artifactHint: `${folder}/ 目录 —— 静态站点，整目录上传到服务器`,
      evidence: [entry, `${framework} 依赖`, `${folder}/ 目录（${how}）`],
    }
  }
  if (!buildCmd && hasIndexHtml(root) && !hasSources(root)) {
    return { ...built, ...UNBUILT_SITE, evidence: ['package.json（无构建脚本）+ 根目录 index.html'] }
  }
  const found = { ...built, label: buildCmd ? 'Node 构建产物' : 'Node 项目', evidence: [entry] }
  if (!site) return { ...found, artifactKind: 'unknown' }
  return {
    ...found,
    artifactKind: 'dir',
    artifactPath: site,
    artifactHint: `${site}/ 目录（静态站点，整目录上传）`,
  }
}

function buildCommands(root: string, scripts: Readonly<Record<string, string>>) {
  const locks = LOCK_FILES.filter(([file]) => exists(join(root, file)))
  const [firstLock] = locks
  const isOneOnly = locks.length === 1 && !exists(join(root, 'package-lock.json'))
  const manager = firstLock && isOneOnly ? firstLock[1] : 'npm'
  const runs = (name: string) => (manager === 'yarn' && name === 'build' ? 'yarn build' : `${manager} run ${name}`)

  const builds = BUILD_SCRIPT_ORDER.filter((name) => scripts[name])
  const options: BuildCmdOption[] = builds.map((name) => ({
    cmd: runs(name),
    note: `package.json → ${name}: ${scripts[name]!.slice(0, 60)}`,
  }))
  if (manager !== 'npm' && scripts.build) {
    options.push({ cmd: 'npm run build', note: '换 npm 跑（依赖已装好时更稳）' })
  }
  if (manager === 'npm' && builds.length > 0 && firstLock) {
    const [file, other] = firstLock
    options.push({ cmd: `${other} run build`, note: `换 ${other} 跑（仓库里有 ${file}）` })
  }
  return { manager, buildCmd: options[0]?.cmd, options }
}
