import { collapseSpace, DEFAULT_IDLE_TIMEOUT_MS, folderKey, type TerminalSpawnOptions } from '@kelvaron/shared'
import {
  CLI_COMMAND_PRESETS,
  findPreset,
  groupOfPreset,
  type PresetGroup,
  type SessionPreset,
} from '../presets/preset-types.ts'
import type { PaneRecord } from './panes.ts'

/** Everything that opens the same terminal again. */
export interface OpenRequest {
  /** Empty: the default folder. */
  readonly cwd: string
  readonly opts: TerminalSpawnOptions
}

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

/** An agent started by hand belongs to the one preset with its folder and command, if there is exactly one. */
export function requestForAgent(command: string, folder: string, groups: readonly PresetGroup[]): OpenRequest {
  const match = matchCliPreset(command, folder, groups)
  return {
    cwd: folder.trim(),
    opts: {
      kind: 'cli',
      meta: { cmd: command },
      initialCommand: command,
      label: match?.preset.name ?? agentLabel(command),
      permMode: match?.preset.permMode ?? 'confirm',
      ...(match && { presetId: match.preset.id, group: match.group }),
    },
  }
}

const commandKey = (command: string) => collapseSpace(command).toLowerCase()

function matchCliPreset(command: string, folder: string, groups: readonly PresetGroup[]) {
  if (!folder.trim() || !command.trim()) return undefined
  const matches = groups.flatMap((group) =>
    group.sessions
      .filter(
        ({ type, cwd, cli }) =>
          type === 'cli' && folderKey(cwd) === folderKey(folder) && commandKey(cli?.cmd ?? '') === commandKey(command),
      )
      .map((preset) => ({ preset, group: group.name })),
  )
  return matches.length === 1 ? matches[0] : undefined
}

function agentLabel(command: string): string {
  const row = CLI_COMMAND_PRESETS.find(
    ({ key }) => command === key || command.startsWith(`${key} `) || command.startsWith(`${key}.`),
  )
  return row?.label ?? command
}

/**
 * The request that opens a pane's terminal anew. A page that was loaded again no longer has the one it was opened with;
 * the preset then knows the start command and the password, which a running terminal never tells.
 */
export function requestForPane(
  pane: PaneRecord,
  opened: OpenRequest | undefined,
  groups: readonly PresetGroup[],
): OpenRequest {
  const preset = findPreset(groups, pane.presetId)
  const { kind, meta, label, idleTimeoutMs, permMode, doneNotify, presetId, projectId, group } = pane
  const base = opened ??
    (preset && { ...requestForPreset(preset, groups), cwd: kind === 'ssh' ? '' : pane.cwd }) ?? {
      cwd: kind === 'ssh' ? '' : pane.cwd,
      opts: { kind, meta, presetId, projectId, group, initialCommand: kind === 'cli' ? meta?.cmd : undefined },
    }
  const current = { label, idleTimeoutMs, permMode, doneNotify, providerId: pane.providerId ?? undefined }
  return { cwd: base.cwd, opts: { ...base.opts, ...current } }
}
