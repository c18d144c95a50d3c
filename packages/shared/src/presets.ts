import { makeId } from './ids.ts'
import {
  amount,
  filledText,
  listOf,
  maybe,
  openRecord,
  orNull,
  otherwise,
  type ReadBy,
  record,
  text,
  textOrEmpty,
} from './readers.ts'
import { DEFAULT_IDLE_TIMEOUT_MS, permMode, type TerminalSpawnOptions, terminalKind } from './terminals.ts'

/** A saved terminal as it is stored. */
const termPresetSession = openRecord({
  id: filledText,
  name: textOrEmpty,
  command: maybe(orNull(text)),
  cwd: maybe(orNull(text)),
  color: maybe(orNull(text)),
  type: maybe(terminalKind),
  permMode: maybe(permMode),
  sshHost: maybe(orNull(text)),
  sshPort: maybe(orNull(amount)),
  sshUser: maybe(orNull(text)),
  sshPasswordEnc: maybe(orNull(text)),
  cliCmd: maybe(orNull(text)),
  sortOrder: maybe(amount),
  createdAt: maybe(text),
  updatedAt: maybe(text),
})
export type TermPresetSession = ReadBy<typeof termPresetSession>

export const termPresetGroup = openRecord({
  id: filledText,
  name: filledText,
  sessions: maybe(listOf(termPresetSession)),
  sortOrder: maybe(amount),
  createdAt: maybe(text),
  updatedAt: maybe(text),
})
export type TermPresetGroup = ReadBy<typeof termPresetGroup>

export function makePresetId(prefix: 'g' | 's'): string {
  return makeId(prefix, 4)
}

export const SSH_PORT = 22

/** A login on another machine. The password is kept only as `safeEncrypt` made it. */
const sshLogin = record({
  host: text,
  port: maybe(amount),
  user: maybe(text),
  passwordEnc: maybe(text),
})
export type SshLogin = ReadBy<typeof sshLogin>

/** A saved terminal as everybody works with it. */
const sessionPreset = record({
  id: otherwise(filledText, () => makePresetId('s')),
  name: text,
  /** What a local terminal runs first. */
  command: textOrEmpty,
  cwd: textOrEmpty,
  /** The colour of its mark, or empty. */
  color: textOrEmpty,
  type: otherwise(terminalKind, 'local'),
  permMode: otherwise(permMode, 'confirm'),
  ssh: maybe(sshLogin),
  cli: maybe(record({ cmd: text })),
})
export type SessionPreset = ReadBy<typeof sessionPreset>

export const presetGroup = record({
  id: otherwise(filledText, () => makePresetId('g')),
  name: text,
  sessions: listOf(sessionPreset),
})
export type PresetGroup = ReadBy<typeof presetGroup>

export function findPreset(groups: readonly PresetGroup[], presetId: string | undefined): SessionPreset | undefined {
  return presetId ? groups.flatMap((group) => group.sessions).find((preset) => preset.id === presetId) : undefined
}

export function groupOfPreset(groups: readonly PresetGroup[], presetId: string | undefined): PresetGroup | undefined {
  return presetId ? groups.find((group) => group.sessions.some((preset) => preset.id === presetId)) : undefined
}

function presetFromStore(stored: TermPresetSession): SessionPreset {
  const { id, name, type = 'local', permMode = 'confirm' } = stored
  const { sshHost: host, sshPort: port, sshUser: user, sshPasswordEnc: passwordEnc, cliCmd: cmd } = stored
  return {
    id,
    name,
    command: stored.command ?? '',
    cwd: stored.cwd ?? '',
    color: stored.color ?? '',
    type,
    permMode,
    ...(host && { ssh: { host, ...(port && { port }), user: user ?? '', ...(passwordEnc && { passwordEnc }) } }),
    ...(cmd && { cli: { cmd } }),
  }
}

export function presetGroupFromStore({ id, name, sessions = [] }: TermPresetGroup): PresetGroup {
  return { id, name, sessions: sessions.map(presetFromStore) }
}

export function presetGroupToStore(group: PresetGroup): TermPresetGroup {
  const time = new Date().toISOString()
  return {
    id: group.id,
    name: group.name,
    sortOrder: 0,
    createdAt: time,
    updatedAt: time,
    sessions: group.sessions.map((preset, sortOrder) => ({
      id: preset.id,
      name: preset.name,
      command: preset.command,
      cwd: preset.cwd,
      color: preset.color || null,
      type: preset.type,
      permMode: preset.permMode,
      sshHost: preset.ssh?.host || null,
      sshPort: preset.ssh?.port || null,
      sshUser: preset.ssh?.user || null,
      sshPasswordEnc: preset.ssh?.passwordEnc || null,
      cliCmd: preset.cli?.cmd || null,
      sortOrder,
      createdAt: time,
      updatedAt: time,
    })),
  }
}

/** Everything that opens the same terminal again. */
export interface OpenRequest {
  /** Empty: the default folder. */
  readonly cwd: string
  readonly opts: TerminalSpawnOptions
}

/** The step from a saved terminal to a running one. */
export function requestForPreset(preset: SessionPreset, groups: readonly PresetGroup[]): OpenRequest {
  const { id, type, permMode, ssh } = preset
  const shared: TerminalSpawnOptions = {
    kind: type,
    permMode,
    idleTimeoutMs: DEFAULT_IDLE_TIMEOUT_MS,
    label: preset.name.trim() || undefined,
    group: groupOfPreset(groups, id)?.name,
    presetId: id,
  }
  if (type === 'ssh' && ssh?.host) {
    const { host, port, user, passwordEnc } = ssh
    return { cwd: '', opts: { ...shared, meta: { host, port, user: user || undefined }, sshPasswordEnc: passwordEnc } }
  }
  const cwd = preset.cwd.trim()
  const agent = type === 'cli' ? preset.cli?.cmd.trim() : ''
  if (agent) return { cwd, opts: { ...shared, meta: { cmd: agent }, initialCommand: agent } }
  return { cwd, opts: { ...shared, initialCommand: preset.command.trim() || undefined } }
}
