import {
  agentOf,
  collapseSpace,
  commandWithoutKeys,
  copiedPath,
  findPreset,
  folderKey,
  namesOfFolder,
  type OpenRequest,
  type PresetGroup,
  requestForPreset,
  sameFolder,
} from '@kelvaron/shared'
import type { PaneRecord } from './panes.ts'

/** An agent started by hand belongs to the one preset with its folder and command, if there is exactly one. */
export function requestForAgent(
  command: string,
  typedFolder: string,
  { presets, panes }: { readonly presets: readonly PresetGroup[]; readonly panes: readonly PaneRecord[] },
): OpenRequest {
  const folder = copiedPath(typedFolder)
  const match = matchCliPreset(command, folder, presets)
  const name = agentOf(command)?.label ?? commandWithoutKeys(command)
  return {
    cwd: folder,
    opts: {
      kind: 'cli',
      meta: { cmd: command },
      initialCommand: command,
      label: match?.preset.name ?? nameApart(name, folder, panes),
      permMode: match?.preset.permMode ?? 'confirm',
      ...(match && { presetId: match.preset.id, group: match.group }),
    },
  }
}

/**
 * With as much of its folder as tells it from those elsewhere: their questions and tasks must not pass for its own. Many
 * projects have a `web`.
 */
function nameApart(name: string, folder: string, panes: readonly PaneRecord[]): string {
  const isElsewhere = (wanted: string) => panes.some(({ label, cwd }) => label === wanted && !sameFolder(cwd, folder))
  const names = namesOfFolder(folder).map((place) => `${place} · ${name}`)
  return [name, ...names].find((wanted) => !isElsewhere(wanted)) ?? name
}

const commandKey = (command: string) => collapseSpace(command).toLowerCase()

function matchCliPreset(command: string, folder: string, groups: readonly PresetGroup[]) {
  if (!folder || !command.trim()) return undefined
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

/**
 * The request that opens a pane's terminal anew: as its preset says by now, else as it was opened. A page that was loaded
 * again no longer knows that; the terminal itself tells neither its start command nor its password.
 */
export function requestForPane(pane: PaneRecord, groups: readonly PresetGroup[]): OpenRequest {
  const preset = findPreset(groups, pane.presetId)
  const { kind, meta, label, idleTimeoutMs, permMode, doneNotify, presetId, projectId, group } = pane
  const base = (preset && requestForPreset(preset, groups)) ??
    pane.request ?? {
      cwd: kind === 'ssh' ? '' : pane.cwd,
      opts: { kind, meta, presetId, projectId, group, initialCommand: kind === 'cli' ? meta?.cmd : undefined },
    }
  const current = { label, idleTimeoutMs, permMode, doneNotify, providerId: pane.providerId ?? undefined }
  return { cwd: base.cwd, opts: { ...base.opts, ...current } }
}
