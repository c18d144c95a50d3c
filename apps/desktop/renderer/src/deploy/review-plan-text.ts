import type { DeployServer, DeployStep, ProjectProfile } from '@kelvaron/shared'
import { backupDirFor, effectiveBackupParams, splitBackupFiles } from './backup-card.ts'
import { healthStepCommands, workDirStepCommands } from './cards.ts'
import { stepParamsToCommands } from './deploy-model.ts'
import { stepCommandsToText } from './step-text.ts'
import { cleanUpOf } from './target-check.ts'
import {
  type BuildCard,
  boundBuild,
  DEPLOY_SOURCE_TABS,
  type EditorForm,
  isStepComplete,
  uploadDest,
} from './target-editor-state.ts'

interface ReviewedWith {
  readonly server: DeployServer | undefined
  readonly profile: ProjectProfile | undefined
  readonly deployDir: string
  /** It has been published before, as it is. */
  readonly isProven: boolean
}

const PROVEN =
  '用户说明：这条配置已经在该服务器上正常发布过，请当作可用的基线。已验证的上传目标、目录结构和重启方式不要质疑；只有填写的值为空、互相矛盾或明显拼错时才报告问题。'
const UPLOAD_BEHAVIOUR =
  '   执行引擎行为：目录制品上传的是目录里的内容（scp -r <产物目录>/. <目标>/），index.html 等文件直接落在目标目录，不会多出一层 dist/；单文件制品直接覆盖目标路径。'

/** The whole flow in words, for a language model that goes through it. */
export function buildReviewPlanText(form: EditorForm, reviewed: ReviewedWith): string {
  const { server, deployDir, isProven } = reviewed
  const tab = DEPLOY_SOURCE_TABS.find(({ value }) => value === form.source)
  const place = server ? `${server.user}@${server.host}:${server.port}（Linux）` : '（未选）'
  return [
    `发布编排「${form.name.trim() || '未命名'}」→ 服务器 ${place}`,
    ...(isProven ? [PROVEN] : []),
    ...(deployDir
      ? [`部署根参考值（从更新/重启卡推导；上传目标以下面的「上传文件」卡为准，不要互相替换）：${deployDir}`]
      : []),
    `来源：${tab?.label}（${tab?.title}）`,
    ...(form.source === 'local' ? describeBuilds(form, reviewed.profile) : []),
    '步骤流（按此顺序执行；命令保留原始多行）：',
    ...form.steps.map((step, at) => `${at + 1}. ${describe(step, form)}`),
    ...toolsIn(form.steps),
    ...describeCleanUps(form.steps),
  ].join('\n')
}

function describeBuilds(form: EditorForm, profile: ProjectProfile | undefined): string[] {
  const build = boundBuild(form)
  const count = form.builds.length
  const note = count > 1 ? `（${count} 张本地编译卡，本次用「${build?.name}」）` : ''
  return [
    `本地编译${note}：项目目录 ${build?.dir.trim() || '（未填）'}`,
    `编译操作：${build?.cmd.trim() || '（未填，只收集现有产物）'}`,
    ...(build?.artifact.trim() ? [`产物位置（用户指定）：${build.artifact.trim()}`] : []),
    ...(profile
      ? [
          `项目识别：${profile.label}${profile.artifactHint ? `；产物提示：${profile.artifactHint}` : ''}`,
          `上传制品形态（按项目识别）：${artifactForm(profile)}`,
        ]
      : []),
  ]
}

function artifactForm({ artifactKind, artifactPath }: ProjectProfile): string {
  const forms = { dir: '目录（整目录上传）', file: '单个文件（jar/war/zip 等）', unknown: '未识别' }
  const path = artifactPath === '.' ? '项目根目录' : artifactPath
  return forms[artifactKind] + (path ? `；参考路径：${path}` : '')
}

function describe(step: DeployStep, form: EditorForm): string {
  const { kind, name, params } = step
  if (kind === 'upload') return describeUpload(step, uploadDest(form), boundBuild(form))
  if (!isStepComplete(step)) return `${name}：（未设置）`
  if (params && kind === 'backup') return describeBackup(step)
  if (params && kind === 'health') {
    const { commands, notes } = healthStepCommands(params)
    return [
      `健康检查：请求 ${params.url?.trim()}；预期 ${params.expect?.trim() || '正常响应'}`,
      '   实际执行命令（引擎生成，不要审查其边界健壮性）：',
      stepCommandsToText(commands, notes),
    ].join('\n')
  }
  if (params && (kind === 'restart' || kind === 'update')) {
    const typed = params.cmdsText?.trim() ?? ''
    const { commands, notes } = workDirStepCommands(params)
    return [
      `${name}：工作目录 ${params.dir?.trim() || '（未填）'}`,
      '   原始命令：',
      typed || '（未填——更新部署卡没有命令是合法的：上传已把文件覆盖到位，这里只声明工作目录）',
      ...(typed ? ['   实际执行命令（含 cd 工作目录）：', stepCommandsToText(commands, notes)] : []),
    ].join('\n')
  }
  const { commands, notes } = stepParamsToCommands(step)
  return [`${name}：`, ...notes.filter(Boolean).map((note) => `# ${note}`), ...commands].join('\n')
}

function describeUpload({ params }: DeployStep, usualDest: string, build: BuildCard | undefined): string {
  const dest = params?.dest?.trim() || usualDest
  const archive = /\.(?:zip|tar|tgz|gz|7z|rar)$/i.test(dest) ? '（目标名像压缩包）' : ''
  const target = `${dest || '（未选目标）'}（这就是引擎 scp 的目标目录）${archive}`
  return `上传文件：把本地编译产物覆盖到 ${target}；绑定编译卡：${build?.name || '（未选）'}\n${UPLOAD_BEHAVIOUR}`
}

function describeBackup({ params = {} }: DeployStep): string {
  const { mode, prefix, remark } = effectiveBackupParams(params)
  const scope = params.scope === 'files' ? `指定文件（${splitBackupFiles(params.files ?? '').join('、')}）` : '全部文件'
  const way = mode === 'copy' ? '复制' : '移动'
  const note = params.note?.trim() ? `；说明原文：${params.note.trim()}` : remark ? `；备注：${remark}` : ''
  const folder = backupDirFor(params.backupRoot ?? '', prefix ?? '')
  return [
    `云端备份：${scope}，${way} ${params.srcDir?.trim()} → ${folder}（时间戳执行时自动替换）${note}`,
    `   实际行为（引擎内置，不要审查其命令健壮性）：时间戳在执行时生成；在 ${params.backupRoot?.trim()} 下新建目录「<前缀>-<时间戳>」，把 ${params.srcDir?.trim()} 里当前的部署内容${way}进去；部署目录本身保留，随后由上传覆盖。`,
  ].join('\n')
}

function toolsIn(steps: readonly DeployStep[]): string[] {
  const all = steps
    .flatMap(({ commands, params }) => [...commands, params?.cmdsText ?? '', params?.note ?? ''])
    .join('\n')
  const tools = [
    /docker/i.test(all) && 'docker',
    /systemctl/i.test(all) && 'systemctl',
    /pm2/i.test(all) && 'pm2',
    /^\s*(?:export|source)\s|\$\{?[a-z_]\w*/im.test(all) && '环境变量',
  ].filter(Boolean)
  return tools.length > 0 ? [`编排里用到的能力：${tools.join('、')}`] : []
}

function describeCleanUps(steps: readonly DeployStep[]): string[] {
  const cards = steps.filter(({ kind }) => kind === 'gc')
  if (cards.length === 0) return ['删除历史：未启用']
  return cards.map((card) => {
    const { root = '', mode, days = 30, count = 5 } = card.params ?? {}
    const what = mode === 'days' ? `删除 ${days} 天前的旧备份` : `按修改时间保留最近 ${count} 个条目、删除更旧的`
    return [
      `删除历史「${card.name}」：${root.trim() || '（目录未填）'}，${cleanUpOf(card)}（更旧的删掉）`,
      `   实际行为（引擎内置，不要审查其命令健壮性）：该目录是备份根目录，存放云端备份卡生成的带时间戳的历史版本；只清理它的第一层，${what}，不触碰部署目录。`,
    ].join('\n')
  })
}
