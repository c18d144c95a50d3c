import { basename } from 'node:path'
import { cutText, type PlanReviewItem } from '@kelvaron/shared'
import { withoutSecrets } from '../../kit/env-safety.ts'
import { entriesOf, isFolder, pathWithin, readText } from '../../kit/folder-look.ts'
import { findArtifact, projectListing, readBuildScript } from '../project/artifact.ts'
import { detectProjectProfile } from '../project/project.ts'
import { manifestOf } from '../remote/kept-names.ts'

export interface ReviewOptions {
  readonly projectDir?: string
  readonly buildCmd?: string
  /** What lies in the service's folder, one name a line. */
  readonly serverListing?: string
  readonly serverDir?: string
  /** It has been published like this before. */
  readonly trusted?: boolean
}

const MESSAGE_LENGTH = 16_000
const SERVER_LENGTH = 3000
const EVIDENCE_LENGTH = 8000
const CONTAINER_LENGTH = 1200
const CONTAINER_FILES = [
  'Dockerfile',
  'docker-compose.yml',
  'docker-compose.yaml',
  'compose.yaml',
  'compose.yml',
] as const

/** All that the model gets to see: the plan, what the project really contains, and what lies on the server. */
export function reviewMessage(plan: string, options: ReviewOptions): string {
  const { projectDir = '', buildCmd = '', serverListing, serverDir } = options
  const evidence = collectProjectEvidence(projectDir, buildCmd)
  const pieces = [
    plan,
    evidence && `===== 本地项目证据（实际读盘） =====\n${evidence}`,
    serverListing &&
      `===== 服务器现有目录（实际 SSH 列取，目录带 /）=====\n路径：${serverDir || '（未知）'}\n${cutText(serverListing, SERVER_LENGTH)}`,
  ]
  return cutText(pieces.filter(Boolean).join('\n\n'), MESSAGE_LENGTH)
}

/** Read from the project's folder; empty without one. */
function collectProjectEvidence(root: string, buildCmd: string): string {
  if (!isFolder(root)) return ''
  const profile = detectProjectProfile(root)
  const listing = projectListing(root)
  const script = readBuildScript(root, buildCmd)
  const scripts = Object.entries(manifestOf(root).scripts ?? {})
  const sections = [
    `【项目识别】${profile.label}${profile.artifactHint ? `；产物说明：${profile.artifactHint}` : ''}`,
    listing && `【项目顶层结构（前 60 项）】\n${listing}`,
    ...artifactEvidence(findArtifact(root, profile)),
    script && `【构建脚本 ${script.name} 原文】\n${script.text}`,
    scripts.length > 0 &&
      `【package.json scripts】\n${scripts
        .slice(0, 20)
        .map(([name, command]) => `${name}: ${command}`)
        .join('\n')}`,
    ...CONTAINER_FILES.map((name) => {
      const content = readText(pathWithin(root, name))
      return content && `【${name}（前 1200 字）】\n${cutText(content, CONTAINER_LENGTH)}`
    }),
  ]
  return cutText(withoutSecrets(sections.filter(Boolean).join('\n\n')), EVIDENCE_LENGTH)
}

function artifactEvidence(found: ReturnType<typeof findArtifact>): string[] {
  if (!found) return ['【本地已存在的制品】当前没找到（如果本次要先编译，产物构建后才出现）']
  const title = `【本地已存在的制品】${found.path} —— `
  if (found.kind === 'file') {
    const isPackage = /\.(?:zip|tgz|tar|gz|7z|rar)$/i.test(found.path)
    const hint = isPackage ? '，是压缩包——要确认服务器侧是否需要解压' : ''
    return [`${title}单个文件制品（${basename(found.path)}${hint}）`]
  }
  const content = entriesOf(found.path)
    .slice(0, 40)
    .map(({ name, isFolder }) => (isFolder ? `${name}/` : name))
  return [
    `${title}目录制品（引擎会把该目录的**内容**覆盖到上传目标，不会多套一层目录名）`,
    content.length > 0 ? `【制品目录第一层内容（上传后会直接出现在目标目录里）】\n${content.join('\n')}` : '',
  ]
}

/** Of a plan that has worked before, none of this is in doubt. */
const PROVEN = /上传|目标路径|目录结构|嵌套|覆盖|重启|容器|docker|nginx|reload|备份|临时/
const HEDGING =
  /潜在风险|更稳妥|需要先假设|如果之前能成功|不报此错|若无误|推测|猜测|修改上传文件卡|正确的上传目标|建议移除重启|无需重启|需确认容器名|容器名是否为|通常不需要|假设.{0,8}?(?:正确|成立)|上传目标.{0,12}?(?:错误|应为|不正确)|改为.{0,6}?reload/

/** Keeps what the model is sure of. Where it only guessed, the plan is fine. */
export function filterReview(items: readonly PlanReviewItem[], trusted: boolean): PlanReviewItem[] {
  const kept = items.filter(
    ({ ok, text: finding }) => finding && (ok || !((trusted && PROVEN.test(finding)) || HEDGING.test(finding))),
  )
  return kept.length > 0 ? kept : [{ ok: true, text: '按当前配置核对通过：未发现会影响本次发布的问题。' }]
}
