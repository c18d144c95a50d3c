import {
  copiedLogin,
  copiedPath,
  type DeployServer,
  type PresetGroup,
  presetGroupFromStore,
  type ServerTestResult,
  SSH_PORT,
} from '@kelvaron/shared'
import { askBridge, callBridge } from '../base/bridge.ts'
import { readPresetCache } from '../presets/preset-sync.ts'

/** An SSH session of the terminals whose login can be taken over. */
export interface SshPresetCandidate {
  readonly group: string
  readonly name: string
  readonly host: string
  readonly port: number
  readonly user: string
  readonly passwordEnc?: string
}

export async function listSshPresetServers(): Promise<readonly SshPresetCandidate[]> {
  const known = sshLoginsIn(readPresetCache())
  if (known.length > 0) return known
  const stored = (await callBridge('presetList'))?.groups ?? []
  return sshLoginsIn(stored.map(presetGroupFromStore))
}

/** Logging in and listing the home folder is the test. */
export async function testServerConnection(server: DeployServer): Promise<ServerTestResult> {
  const startedAt = performance.now()
  const { answer, failure } = await askBridge('deploySshListDir', { server })
  const ms = Math.round(performance.now() - startedAt)
  const at = Date.now()
  if (answer?.ok) return { ok: true, ms, at, ...(answer.home && { home: answer.home }) }
  // that is where the user is
  const error = (answer?.error || failure || '连接失败').replace(/[到在]「服务器管理」/, '')
  return { ok: false, ms, at, error }
}

/** A password of either kind, as typed. Empty fields keep what was there. */
export interface ServerForm {
  readonly name: string
  readonly host: string
  readonly port: number
  readonly user: string
  readonly authType: DeployServer['authType']
  readonly password: string
  readonly keyPath: string
  readonly passphrase: string
}

export function formOfServer(server: Partial<DeployServer> | undefined): ServerForm {
  return {
    name: server?.name ?? '',
    host: server?.host ?? '',
    port: server?.port ?? SSH_PORT,
    user: server?.user ?? 'root',
    authType: server?.authType ?? 'password',
    password: '',
    keyPath: server?.keyPath ?? '',
    passphrase: '',
  }
}

/** Puts a pasted login into its fields. */
export function withCopiedLogin(form: ServerForm): ServerForm {
  const { keyPath, ...login } = copiedLogin(form.host)
  if (login.host === form.host) return form
  return { ...form, ...login, ...(keyPath && { authType: 'key', keyPath }) }
}

/** What a login can't do without, by its labels. Its name is only for the user. */
export function missingLogin({ host, user }: ServerForm): string[] {
  return [...(host.trim() ? [] : ['主机']), ...(user.trim() ? [] : ['账号'])]
}

/**
 * The login that the form describes, also for a test before it is saved. Only the main process can lock a password away;
 * where it can't, the earlier one stays. What belongs to the other kind of login goes.
 */
export async function serverOfForm(given: ServerForm, earlier: DeployServer | undefined): Promise<DeployServer> {
  const form = withCopiedLogin(given)
  const { authType } = form
  const isKey = authType === 'key'
  const typed = isKey ? form.passphrase : form.password
  const fresh = typed ? (await callBridge('safeEncrypt', typed))?.data : ''
  const blob = fresh || (isKey ? earlier?.passphraseEnc : earlier?.sshPasswordEnc)
  const keyPath = copiedPath(form.keyPath)
  return {
    id: earlier?.id || `s-${Date.now()}`,
    name: form.name.trim(),
    host: form.host,
    port: form.port,
    user: form.user.trim(),
    authType,
    ...(!isKey && {
      passwordSet: Boolean(fresh) || Boolean(earlier?.passwordSet),
      ...(blob && { sshPasswordEnc: blob }),
    }),
    ...(isKey && {
      ...(keyPath && { keyPath }),
      ...(blob && { passphraseEnc: blob }),
    }),
    from: earlier?.from ?? 'manual',
    updatedAt: earlier?.updatedAt ?? 0,
  }
}

function sshLoginsIn(groups: readonly PresetGroup[]): SshPresetCandidate[] {
  return groups.flatMap((group) =>
    group.sessions.flatMap(({ type, name, ssh }) =>
      type === 'ssh' && ssh?.host
        ? {
            group: group.name || '未分组',
            name: name || ssh.host,
            host: ssh.host,
            port: ssh.port || SSH_PORT,
            user: ssh.user || 'root',
            ...(ssh.passwordEnc && { passwordEnc: ssh.passwordEnc }),
          }
        : [],
    ),
  )
}
