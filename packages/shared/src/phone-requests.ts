import { deployAnswerAction } from './deploy.ts'
import {
  amount,
  amountOrZero,
  anything,
  filledText,
  flag,
  idOrEmpty,
  listOf,
  maybe,
  otherwise,
  type ReadBy,
  type Reader,
  record,
  tableOf,
  text,
  textOrEmpty,
  wholeListOf,
} from './readers.ts'
import { taskContentPart, taskImageRef, taskInput, taskPatch } from './tasks.ts'
import { permMode, terminalSpawnOptions } from './terminals.ts'

const nothing = record({})
const ofTerminal = record({ sessionId: textOrEmpty })
const ofTask = record({ sessionId: textOrEmpty, taskId: textOrEmpty })
const ofPort = record({ port: otherwise(amount, 0) })

const { kind, meta, sshPasswordEnc, initialCommand, group, presetId, projectId, idleTimeoutMs } =
  terminalSpawnOptions.entries
const { title, detail, sourceFile, images, parts } = taskInput.entries
const newTask = record({ title, detail, sourceFile, images, parts })

/**
 * Everything that the paired phone may ask for, family by family: each method with the reader of its request. What the
 * handlers in the rooms get follows from it.
 */
export const phoneRequests = {
  terminals: {
    'term:list': nothing,
    /** Which program runs in the terminal is for this computer to say. */
    'term:create': record({
      ...{ kind, meta, sshPasswordEnc, initialCommand, group, presetId, projectId, idleTimeoutMs },
      permMode: maybe(permMode),
      cwd: textOrEmpty,
      label: textOrEmpty,
    }),
    'term:exec': record({ sessionId: textOrEmpty, command: textOrEmpty }),
    'term:input': record({ sessionId: text, data: text }),
    'term:rename': record({ sessionId: textOrEmpty, label: textOrEmpty }),
    'term:resize': record({ sessionId: textOrEmpty, cols: amountOrZero, rows: amountOrZero }),
    'term:kill': ofTerminal,
    'term:set-perm-mode': record({ sessionId: textOrEmpty, mode: textOrEmpty }),
    'term:set-idle-timeout': record({ sessionId: textOrEmpty, idleTimeoutMs: amountOrZero }),
    'fs:dirs': record({ path: textOrEmpty }),
    'agent:exec': record({ command: textOrEmpty }),
    /** Older phones still offer it. */
    'agent:chat': nothing,
  },
  attention: {
    'cli:perm:decide': record({ sessionId: textOrEmpty, key: textOrEmpty, promptId: idOrEmpty }),
  },
  tasks: {
    'task:list': ofTerminal,
    'task:start': ofTerminal,
    'task:pauseQueue': ofTerminal,
    'task:resumeQueue': ofTerminal,
    'task:stop': record({ ...ofTerminal.entries, abortCurrent: otherwise(flag, false) }),
    'task:clear': ofTerminal,
    'task:add': record({ ...ofTerminal.entries, ...newTask.entries }),
    'task:addBulk': record({ ...ofTerminal.entries, items: otherwise(listOf(newTask), []) }),
    'task:update': record({
      ...ofTask.entries,
      ...taskPatch.entries,
      images: maybe(wholeListOf(taskImageRef)),
      parts: maybe(wholeListOf(taskContentPart)),
    }),
    'task:remove': ofTask,
    'task:move': record({ ...ofTask.entries, delta: maybe(amount) }),
    /** Not knowing which is meant must not let a task run. */
    'task:setPaused': record({ ...ofTask.entries, paused: flag }),
    'task:detail': ofTask,
  },
  projects: {
    'preset:list': nothing,
    'project:list': nothing,
  },
  providers: {
    'provider:list': nothing,
    /** Without an id the agent goes back to its own. */
    'provider:apply': record({ id: idOrEmpty, cli: textOrEmpty }),
  },
  attachments: {
    'attach:save': record({ base64: filledText, mimeType: otherwise(filledText, 'image/jpeg'), name: maybe(text) }),
    /** A picture, by whatever the phone knows of it. */
    'attach:read': record({
      name: maybe(text),
      url: maybe(text),
      filePath: maybe(text),
      /** Of the longer side, in pixels. */
      maxSide: maybe(amount),
    }),
  },
  deploy: {
    'deploy:state': nothing,
    'deploy:status': nothing,
    'deploy:run': record({ targetId: textOrEmpty }),
    'deploy:answer': record({
      qid: textOrEmpty,
      action: otherwise(deployAnswerAction, 'retry'),
      input: maybe(text),
    }),
    'deploy:abort': nothing,
  },
  preview: {
    'web:addPort': ofPort,
    'web:removePort': ofPort,
    /** One file of a development server on this computer. */
    'web:proxy': record({
      requestId: anything,
      port: amountOrZero,
      httpMethod: textOrEmpty,
      path: textOrEmpty,
      headers: maybe(tableOf(anything)),
      bodyBase64: maybe(text),
      timeoutMs: amountOrZero,
    }),
  },
}

type PhoneRequests = typeof phoneRequests
export type PhoneFamily = keyof PhoneRequests

/** A request as its handler gets it: `PhoneRequest<'tasks', 'task:add'>`. */
export type PhoneRequest<
  Family extends PhoneFamily,
  Method extends keyof PhoneRequests[Family],
> = PhoneRequests[Family][Method] extends infer Some extends Reader ? ReadBy<Some> : never

/** One handler for each method of a family. What it throws reaches the phone as an error text. */
export type PhoneHandlers<Family extends PhoneFamily> = {
  readonly [Method in keyof PhoneRequests[Family]]: (request: PhoneRequest<Family, Method>) => unknown
}
