import {
  commandWithOwnKeys,
  messageOf,
  missingKeyText,
  type Outcome,
  type TerminalMeta,
  type TerminalSpawnAnswer,
  type TerminalSpawnOptions,
} from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import type { Host, HostWindow } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import { isAlive } from '../host/window-common.ts'
import { faultText } from '../kit/fault-text.ts'
import { statsSoon } from '../kit/folder-look.ts'
import { logOf } from '../kit/log.ts'
import { typedFolder } from '../kit/typed-folder.ts'
import type { ProjectStore } from '../plans/project-store.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { TermPresetStore } from '../terminals/term-preset-store.ts'
import type { TermTape } from '../terminals/term-tape.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { TaskWindow } from './task-window.ts'

const log = logOf('main')

interface TerminalHandlersDeps {
  readonly host: Host
  readonly terminals: Terminals
  readonly queue: Pick<
    TaskQueue,
    'taskQueueAdoptForSession' | 'taskQueueApplyPresetBinds' | 'taskQueueMarkMachineSession'
  >
  readonly projects: Pick<ProjectStore, 'deriveProjectId'>
  readonly taskWindow: TaskWindow
  readonly presets: Pick<TermPresetStore, 'findPreset'>
  readonly tapes: Pick<TermTape, 'readTapeTail'>
  /** The vendors' pages where a user gets a key: the only addresses that a page may open by itself. */
  readonly keyPages: ReadonlySet<string>
}

/** The requests of the terminal pages: each one completes what the page sent and calls one operation. */
export function terminalHandlers(deps: TerminalHandlersDeps): Handlers<'terminals'> {
  const { host, terminals, queue, projects, taskWindow } = deps

  /** The task window's head shows group and name of its terminal. */
  const refreshTaskWindow = (sessionId: string) => {
    if (taskWindow.sessionId === sessionId) taskWindow.sendTaskqSession()
  }

  /** Terminals that pages have embedded for themselves: nobody else knows of them, so they end with their page. */
  const embedded = new Map<HostWindow, Set<string>>()
  const endWithPage = (window: HostWindow, sessionId: string) => {
    const known = embedded.get(window) ?? new Set()
    known.add(sessionId)
    if (embedded.has(window)) return
    embedded.set(window, known)
    const endAll = () => {
      for (const id of known) terminals.shellStreamKill(id)
      known.clear()
    }
    window.on('loaded', endAll)
    window.on('pageGone', endAll)
    window.on('closed', () => {
      endAll()
      embedded.delete(window)
    })
  }

  const spawn = async (folder: string, sent: TerminalSpawnOptions, from: HostWindow): Promise<TerminalSpawnAnswer> => {
    if (!isAlive(from)) return { sessionId: '', cwd: '', error: 'No window' }
    const request = withOwnKeys(sent, deps.presets)
    const fault = missingKeyText(request.initialCommand ?? '')
    if (fault) return { sessionId: '', cwd: '', error: fault }
    const cwd = typedFolder(folder)
    if (cwd && !(await statsSoon(cwd))?.isDirectory()) return { sessionId: '', cwd: '', error: `目录不存在：${cwd}` }
    try {
      const meta = await openSavedPassword(host, request)
      const program = await terminals.resolveSpawnShell({ ...request, cwd, meta })
      const projectId =
        request.projectId || projects.deriveProjectId(cwd, request.kind, meta?.cmd, request.presetId, request.label)
      const answer = terminals.shellStreamSpawn(from, cwd, {
        ...request,
        ...program,
        meta,
        projectId,
      })
      // a page embeds a hidden terminal for itself; it must not walk off with somebody's tasks
      if (request.hidden) {
        queue.taskQueueMarkMachineSession(answer.sessionId)
        endWithPage(from, answer.sessionId)
        return answer
      }
      queue.taskQueueAdoptForSession(answer.sessionId, request.replaces)
      // the main window tells only of the terminal in front, which may be another one
      if (request.replaces && request.replaces === taskWindow.sessionId) {
        taskWindow.showSession(answer.sessionId, { cwd: answer.cwd, cliCmd: meta?.cmd })
      }
      return answer
    } catch (error) {
      return { sessionId: '', cwd: '', error: messageOf(error) || '终端创建失败' }
    }
  }

  /** A terminal that was opened without a preset turns out to have one. */
  const projectOfPreset = (presetId: string): string | undefined => {
    const preset = deps.presets.findPreset(presetId)
    return preset?.cliCmd
      ? projects.deriveProjectId(preset.cwd ?? '', 'cli', preset.cliCmd, presetId, preset.name)
      : undefined
  }

  return {
    shellSpawn: (cwd, options = {}, from) => spawn(cwd, options, from),
    shellList: () => ({ sessions: terminals.shellStreamList() }),
    shellReplayTape: (sessionId) => deps.tapes.readTapeTail(sessionId) ?? null,
    shellStdin: (sessionId, data) => ({ ok: terminals.shellStreamUserInput(sessionId, data) }),
    shellResize: (sessionId, cols, rows) => ({ ok: terminals.shellStreamResize(sessionId, cols, rows) }),
    shellKill: (sessionId) => ({ ok: terminals.shellStreamKill(sessionId) }),
    shellReorder: (orderedIds) => ({ ok: terminals.shellStreamReorder(orderedIds) }),
    shellSetIdleTimeout: (sessionId, idleTimeoutMs) => ({
      ok: terminals.shellStreamSetIdleTimeout(sessionId, idleTimeoutMs),
    }),
    shellSetDoneNotify: (sessionId, on = false) => ({ ok: terminals.shellStreamSetDoneNotify(sessionId, on) }),
    shellSetGroup: (sessionId, group) => {
      const ok = terminals.shellStreamSetGroup(sessionId, group)
      if (ok) refreshTaskWindow(sessionId)
      return { ok }
    },
    shellRename: (sessionId, label) => {
      const ok = terminals.shellStreamRename(sessionId, label)
      if (ok) refreshTaskWindow(sessionId)
      return { ok }
    },
    shellPermMode: (sessionId, mode) => {
      const ok = terminals.shellStreamSetPermMode(sessionId, mode)
      if (ok) sendToAll(host, 'onShellPermChanged', { sessionId, permMode: mode })
      return { ok }
    },
    shellSetProject: (sessionId, presetId, projectId) => {
      const project = projectId || (presetId ? projectOfPreset(presetId) : undefined)
      const ok = terminals.shellStreamSetProject(sessionId, presetId, project)
      if (ok && presetId) queue.taskQueueAdoptForSession(sessionId)
      return { ok }
    },
    pickDirectory: async (from) => ({
      path: isAlive(from) ? await host.dialogs.openFolder(from, { title: '选择执行目录' }) : '',
    }),
    shellOpenFolder: async (path) => {
      const folder = typedFolder(path)
      if (!folder) return { ok: false, error: '没有本地目录' }
      const stats = await statsSoon(folder)
      if (!stats?.isDirectory()) return { ok: false, error: stats ? '不是目录' : '目录不存在' }
      return outcomeOf(() => host.openPath(folder))
    },
    shellOpenExternal: async (url) => {
      if (!deps.keyPages.has(url)) return { ok: false, error: '非法链接' }
      return outcomeOf(() => host.openExternal(url))
    },
    safeEncrypt: async (text) => {
      if (!text || !host.secrets.available()) return { data: '' }
      try {
        return { data: await host.secrets.protect(text) }
      } catch (error) {
        log.warn('protecting a text failed:', messageOf(error))
        return { data: '' }
      }
    },
    syncTermPresetBinds: (binds) => {
      terminals.syncTermPresetBinds(binds)
      queue.taskQueueApplyPresetBinds(binds)
    },
  }
}

/** The phone knows a saved terminal's command without its keys. */
function withOwnKeys(
  request: TerminalSpawnOptions,
  presets: Pick<TermPresetStore, 'findPreset'>,
): TerminalSpawnOptions {
  const { presetId, meta, initialCommand } = request
  const preset = presetId ? presets.findPreset(presetId) : undefined
  if (!preset) return request
  const own = preset.type === 'cli' ? preset.cliCmd : preset.command
  return {
    ...request,
    meta: meta?.cmd ? { ...meta, cmd: commandWithOwnKeys(meta.cmd, own) } : meta,
    initialCommand: initialCommand && commandWithOwnKeys(initialCommand, own),
  }
}

/** A saved password leaves its protected form only here, on its way to the login. */
async function openSavedPassword(
  host: Host,
  { kind, meta, sshPasswordEnc }: TerminalSpawnOptions,
): Promise<TerminalMeta | undefined> {
  if (kind !== 'ssh' || !sshPasswordEnc || meta?.password || !host.secrets.available()) return meta
  try {
    return { ...meta, password: await host.secrets.unprotect(sshPasswordEnc) }
  } catch {
    return meta // made by another user or machine: the SSH client asks in the terminal
  }
}

/** For operations that answer an error text or fail. */
async function outcomeOf(action: () => Promise<unknown>): Promise<Outcome> {
  try {
    const fault = await action()
    return typeof fault === 'string' && fault ? { ok: false, error: `打开失败：${fault}` } : { ok: true }
  } catch (error) {
    return { ok: false, error: `打开失败：${faultText(error)}` }
  }
}
