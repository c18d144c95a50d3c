import {
  amount,
  anything,
  type DeployServer,
  type DeployStep,
  type DeployTarget,
  deployStepKind,
  deployStepParams,
  listOf,
  maybe,
  oneOf,
  openRecord,
  otherwise,
  type ReadBy,
  randomTail,
  read,
  SSH_PORT,
  text,
  textOrEmpty,
} from '@kelvaron/shared'
import { newDeployStepId } from './deploy-model.ts'

const BUNDLE_TYPE = 'kelvaron-deploy-export'
const BUNDLE_VERSION = 1

const bundledStep = openRecord({
  kind: otherwise(deployStepKind, 'custom'),
  name: textOrEmpty,
  commands: otherwise(listOf(anything), []),
  notes: otherwise(listOf(anything), []),
  params: maybe(deployStepParams),
})
const bundledTarget = openRecord({
  name: textOrEmpty,
  source: otherwise(oneOf('local', 'none', 'git'), 'local'),
  gitPullCmd: maybe(text),
  gitBuildCmd: maybe(text),
  uploadPath: maybe(text),
  remoteDir: textOrEmpty,
  backupRoot: maybe(text),
  keepVersions: maybe(amount),
  keepDays: maybe(amount),
  steps: maybe(listOf(bundledStep)),
})
const bundledServer = openRecord({
  name: textOrEmpty,
  host: textOrEmpty,
  port: maybe(amount),
  user: maybe(text),
  authType: otherwise(oneOf('password', 'key'), 'password'),
  keyPath: maybe(text),
})
const bundle = openRecord({
  type: maybe(text),
  version: maybe(amount),
  target: maybe(bundledTarget),
  server: maybe(bundledServer),
})

export interface DeployImportResult {
  /** Not stored yet. */
  readonly target: DeployTarget
  readonly serverToCreate?: DeployServer
  readonly serverId: string
}

/**
 * What a colleague can use: the server's address and the steps. Passwords, local folders and build commands stay on
 * this computer.
 */
export function buildDeployExport(target: DeployTarget, server: DeployServer | undefined): object {
  const { name, source, gitPullCmd, gitBuildCmd, uploadPath, remoteDir, backupRoot, keepVersions, keepDays } = target
  return {
    type: BUNDLE_TYPE,
    version: BUNDLE_VERSION,
    exportedAt: Date.now(),
    target: {
      name,
      source,
      gitPullCmd,
      gitBuildCmd,
      uploadPath,
      remoteDir,
      backupRoot,
      keepVersions,
      keepDays,
      steps: target.steps.map(({ id, kind, name, commands, notes, params, uploadPath, waitSec }) => ({
        id,
        kind,
        name,
        commands,
        notes,
        params,
        uploadPath,
        waitSec,
      })),
    },
    server: server
      ? {
          name: server.name,
          host: server.host,
          port: server.port,
          user: server.user,
          authType: server.authType,
          keyPath: server.keyPath,
        }
      : { name: '', host: '', port: SSH_PORT, user: '', authType: 'password' },
  }
}

/** Throws the text to show when the file is no such configuration. */
export function importDeployBundle(value: unknown, servers: readonly DeployServer[]): DeployImportResult {
  const { type, version, target, server } = read(bundle, value) ?? {}
  if (type !== BUNDLE_TYPE || version === undefined) throw new Error('不是Pelora发布配置文件（缺少导出标识）')
  if (version > BUNDLE_VERSION) throw new Error(`配置文件版本更高（v${version}），请升级桌面端后再导入`)
  if (!target?.steps || !target.name.trim()) throw new Error('配置文件不完整（缺发布流程或名称）')
  if (!server?.host.trim()) throw new Error('配置文件里没有服务器信息')

  const known = servers.find(
    ({ host, port, user }) => host === server.host && port === server.port && user === server.user,
  )
  const now = Date.now()
  const serverToCreate: DeployServer | undefined = known
    ? undefined
    : {
        id: `srv_${now}_${randomTail(4)}`,
        name: servers.some(({ name }) => name === server.name) ? `${server.name}（导入）` : server.name,
        host: server.host,
        port: server.port ?? SSH_PORT,
        user: server.user ?? 'root',
        authType: server.authType,
        ...(server.keyPath && { keyPath: server.keyPath }),
        from: 'manual',
        updatedAt: now,
      }
  const serverId = known?.id ?? serverToCreate?.id ?? ''
  const { name, source, gitPullCmd, gitBuildCmd, uploadPath, backupRoot, keepDays } = target
  return {
    target: {
      id: `t-${now}`,
      name: name.trim(),
      serverId,
      source,
      flowOrder: [],
      ...(gitPullCmd && { gitPullCmd }),
      ...(gitBuildCmd && { gitBuildCmd }),
      ...(uploadPath && { uploadPath }),
      ...(backupRoot && { backupRoot }),
      remoteDir: target.remoteDir,
      keepVersions: target.keepVersions ?? 5,
      ...(keepDays !== undefined && { keepDays }),
      trusted: false,
      steps: target.steps.map(importedStep),
      updatedAt: now,
    },
    ...(serverToCreate && { serverToCreate }),
    serverId,
  }
}

/** A command that is no text goes together with its note. */
function importedStep({ kind, name, commands, notes, params }: ReadBy<typeof bundledStep>): DeployStep {
  const asText = (value: unknown) => (typeof value === 'string' ? value : undefined)
  const lines = commands.flatMap((command, index) => {
    const line = asText(command)
    return line === undefined ? [] : { line, note: asText(notes[index]) ?? '' }
  })
  return {
    id: newDeployStepId(),
    kind,
    name,
    commands: lines.map(({ line }) => line),
    notes: lines.map(({ note }) => note),
    ...(params && { params }),
  }
}
