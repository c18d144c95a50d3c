import {
  agentOf,
  copiedLogin,
  copiedPath,
  DEFAULT_AGENT_COMMAND,
  findPreset,
  type PermMode,
  type PresetGroup,
  type SessionPreset,
  type TerminalCreated,
  type TerminalKind,
} from '@kelvaron/shared'

/** The preset form's fields as they are typed. */
export interface PresetForm {
  readonly name: string
  readonly command: string
  readonly cwd: string
  readonly color: string
  readonly groupId: string
  readonly type: TerminalKind
  readonly sshHost: string
  readonly sshPort: string
  readonly sshUser: string
  /** Newly typed; what is stored is never shown. */
  readonly sshPassword: string
  /** A key of `AGENTS`, or `custom`. */
  readonly cliCmd: string
  readonly cliCmdText: string
  readonly permMode: PermMode
}

const EMPTY_FORM: PresetForm = {
  name: '',
  command: '',
  cwd: '',
  color: '',
  groupId: '',
  type: 'cli',
  sshHost: '',
  sshPort: '',
  sshUser: '',
  sshPassword: '',
  cliCmd: DEFAULT_AGENT_COMMAND,
  cliCmdText: DEFAULT_AGENT_COMMAND,
  permMode: 'confirm',
}

export function newPresetForm(groupId: string): PresetForm {
  return { ...EMPTY_FORM, groupId }
}

export function formOfPreset(preset: SessionPreset, groupId: string): PresetForm {
  const { name, cwd, color, permMode, type, ssh } = preset
  const command = preset.cli?.cmd ?? ''
  return {
    ...EMPTY_FORM,
    name,
    cwd,
    color,
    permMode,
    groupId,
    type,
    command: type === 'cli' ? '' : preset.command,
    sshHost: ssh?.host ?? '',
    sshPort: ssh?.port ? String(ssh.port) : '',
    sshUser: ssh?.user ?? '',
    ...(type === 'cli' && { cliCmd: agentOf(command)?.key ?? 'custom', cliCmdText: command }),
  }
}

/** What opens a running terminal again. It lacks only its name. */
export function presetDraftFromSession(
  { kind: type, meta, cwd, permMode }: Pick<TerminalCreated, 'kind' | 'meta' | 'cwd' | 'permMode'>,
  groupId: string,
): PresetForm {
  const { cmd = '', host = '', port, user } = meta ?? {}
  const opening = { command: cmd, cli: { cmd: cmd || DEFAULT_AGENT_COMMAND }, ssh: { host, port, user } }
  return formOfPreset({ id: '', name: '', color: '', type, cwd, permMode, ...opening }, groupId)
}

/** Until the user gives it a name of its own, a login is called after its user and host. */
export function withLogin(form: PresetForm, change: { sshHost?: string; sshUser?: string }): PresetForm {
  const next = { ...form, ...change }
  const isOwnName = form.name.trim() && form.name !== loginName(form)
  return isOwnName ? next : { ...next, name: loginName(next) }
}

/** Puts a pasted login into its fields. A key has none here: then all of it stays where it is seen. */
export function withCopiedLogin(form: PresetForm): PresetForm {
  const { host, user = form.sshUser, port = form.sshPort, keyPath } = copiedLogin(form.sshHost)
  return keyPath ? form : { ...withLogin(form, { sshHost: host, sshUser: user }), sshPort: String(port) }
}

function loginName({ sshHost, sshUser }: PresetForm): string {
  const [host, user] = [sshHost.trim(), sshUser.trim()]
  return host && user ? `${user}@${host}` : host
}

export function isComplete(form: PresetForm): boolean {
  if (!form.name.trim() || !form.groupId) return false
  if (form.type === 'ssh') return form.sshHost.trim() !== ''
  return form.type !== 'cli' || form.cliCmdText.trim() !== ''
}

/** Only what belongs to the chosen kind is kept: changing the kind drops the other one's login and password. */
export function presetOfForm(given: PresetForm, id: string, passwordEnc: string | undefined): SessionPreset {
  const form = withCopiedLogin(given)
  const { type, color, permMode } = form
  const port = Number(form.sshPort)
  const user = form.sshUser.trim()
  return {
    id,
    name: form.name.trim(),
    command: form.command.trim(),
    cwd: copiedPath(form.cwd),
    color,
    type,
    permMode,
    ...(type === 'ssh' && {
      ssh: {
        host: form.sshHost.trim(),
        ...(port && { port }),
        ...(user && { user }),
        ...(passwordEnc && { passwordEnc }),
      },
    }),
    ...(type === 'cli' && { cli: { cmd: form.cliCmdText.trim() } }),
  }
}

/** Puts a preset at the end of a group; it leaves the one that held it. */
export function putPreset(
  groups: readonly PresetGroup[],
  preset: SessionPreset,
  groupId: string,
): readonly PresetGroup[] {
  if (!groups.some(({ id }) => id === groupId)) return groups
  return withoutPreset(groups, preset.id).map((group) =>
    group.id === groupId ? { ...group, sessions: [...group.sessions, preset] } : group,
  )
}

export function withoutPreset(groups: readonly PresetGroup[], presetId: string): readonly PresetGroup[] {
  if (!findPreset(groups, presetId)) return groups
  return groups.map((group) => ({ ...group, sessions: group.sessions.filter(({ id }) => id !== presetId) }))
}

/** The same list when nothing changes. */
export function withPermMode(
  groups: readonly PresetGroup[],
  presetId: string | undefined,
  permMode: PermMode,
): readonly PresetGroup[] {
  const isConcerned = (preset: SessionPreset) => preset.id === presetId && preset.permMode !== permMode
  if (!groups.some(({ sessions }) => sessions.some(isConcerned))) return groups
  return groups.map((group) => ({
    ...group,
    sessions: group.sessions.map((preset) => (isConcerned(preset) ? { ...preset, permMode } : preset)),
  }))
}
