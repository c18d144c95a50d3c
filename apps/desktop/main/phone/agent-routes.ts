import { statSync } from 'node:fs'
import {
  maybe,
  type Outcome,
  openRecord,
  type ReadBy,
  type Reader,
  read,
  record,
  text,
  textOrEmpty,
} from '@kelvaron/shared'
import type { HostWindow } from '../host/host.ts'
import { logOf } from '../kit/log.ts'
import { typedFolder } from '../kit/typed-folder.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import { listDirsForPicker } from '../terminals/dir-browse.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { CommandShells } from './command-shells.ts'
import type { OneCommands } from './one-command.ts'
import { labelOf, runCommand, shellEntries } from './phone-terminals.ts'

const log = logOf('AgentBridge')

export const CHAT_IS_GONE = '对话功能已下线，请在电脑端操作'

export interface AgentRouteDeps {
  readonly terminals: Terminals
  readonly shells: CommandShells
  readonly commands: OneCommands
  readonly queue: Pick<TaskQueue, 'taskQueueRunCommand' | 'taskQueueMarkMachineSession'>
  readonly sensing: Pick<Sensing, 'agent'>
  readonly window: () => HostWindow | undefined
}

interface RouteAnswer {
  readonly status: number
  readonly body: object
}

interface RouteRequest {
  readonly query: URLSearchParams
  /** Reads the JSON text that came with the request. */
  body<Some extends Reader>(reader: Some): Promise<ReadBy<Some>>
}

export interface Route {
  /** A failure is answered with `ok: false` beside its error. */
  readonly failsWithOk?: true
  answer(request: RouteRequest): RouteAnswer | Promise<RouteAnswer>
}

const ok = (body: object): RouteAnswer => ({ status: 200, body })

/** What programs on this computer may do, by method and path. The stream of a terminal stands beside it. */
export function agentRoutes(deps: AgentRouteDeps): Readonly<Record<string, Route>> {
  const { terminals, shells, commands } = deps
  return {
    'POST /api/exec': {
      failsWithOk: true,
      answer: async (request) => {
        const { command } = await request.body(record({ command: textOrEmpty }))
        // without the command, which may hold a password
        log.info('HTTP exec')
        return ok(await commands.run(command))
      },
    },
    'POST /api/chat': {
      failsWithOk: true,
      answer: () => ok({ ok: false, error: CHAT_IS_GONE }),
    },
    'GET /api/fs/dirs': {
      answer: ({ query }) => {
        const listing = listDirsForPicker(query.get('path') ?? '')
        if (!('error' in listing)) return ok(listing)
        return { status: listing.error === 'path not found' ? 404 : 400, body: listing }
      },
    },
    'GET /api/term/list': { answer: () => ok({ sessions: listForTools(terminals, shells) }) },
    'POST /api/term/create': {
      answer: async (request) => ok(create(deps, await request.body(newTerminal))),
    },
    'POST /api/term/rename': {
      answer: async (request) => {
        const { sessionId, label } = await request.body(record({ sessionId: textOrEmpty, label: textOrEmpty }))
        return outcome({ ok: terminals.shellStreamRename(sessionId, label) })
      },
    },
    'POST /api/term/exec': {
      answer: async (request) => {
        const { sessionId, command } = await request.body(record({ sessionId: textOrEmpty, command: textOrEmpty }))
        return ok(await runCommand(deps, sessionId, command))
      },
    },
    'POST /api/term/kill': {
      answer: async (request) => {
        const { sessionId } = await request.body(record({ sessionId: textOrEmpty }))
        if (terminals.terminal(sessionId).kind) terminals.shellStreamKill(sessionId)
        else shells.kill(sessionId)
        return ok({ ok: true })
      },
    },
  }
}

function outcome(body: Outcome): RouteAnswer {
  return { status: body.ok ? 200 : 404, body }
}

const newTerminal = openRecord({ label: maybe(text), nickname: maybe(text), cwd: maybe(text) })

/** A shell for the tool's commands, and a terminal in the same folder for the user. */
function create({ terminals, shells, queue, window }: AgentRouteDeps, wanted: ReadBy<typeof newTerminal>): object {
  const label = wanted.label || wanted.nickname || ''
  const cwd = typedFolder(wanted.cwd ?? '') || process.cwd()
  if (!statSync(cwd, { throwIfNoEntry: false })?.isDirectory()) throw new Error(`目录不存在：${cwd}`)
  const sessionId = shells.open(cwd)
  const owner = window()
  if (owner) {
    const terminal = terminals.shellStreamSpawn(owner, cwd, { ...(label && { label }) })
    queue.taskQueueMarkMachineSession(terminal.sessionId)
  }
  return { sessionId, cwd, label: label || '终端' }
}

function listForTools(terminals: Terminals, shells: CommandShells): object[] {
  const live = terminals.shellStreamList()
  return [
    ...live
      .filter(({ hidden }) => !hidden)
      .map((terminal) => {
        const { sessionId, cwd, permMode, idleTimeoutMs } = terminal
        const trusted = permMode === 'auto'
        return { sessionId, cwd, label: labelOf(terminal), trusted, permMode, kind: 'desktop', idleTimeoutMs }
      }),
    ...shellEntries(shells, live),
  ]
}

/** For a body that is JSON, but no record. */
export function readBody<Some extends Reader>(reader: Some, json: string): ReadBy<Some> {
  const value = read(reader, JSON.parse(json))
  if (!value) throw new Error('请求内容应为 JSON 对象')
  return value
}
