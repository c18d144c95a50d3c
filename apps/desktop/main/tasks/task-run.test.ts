import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, type TestContext, test, vi } from 'vitest'
import { plainShell } from '../../test/support/plain-shell.ts'
import { ScreenWatcher } from '../sensing/screen-watch.ts'
import { ShellBridge } from '../terminals/shell-bridge.ts'
import { TermTape } from '../terminals/term-tape.ts'
import { statuses } from './queue-stage.test-support.ts'
import { TaskQueue } from './task-queue.ts'

/** The whole road of a task: from the queue into a real terminal, through an agent, and back. */

const agents = join(import.meta.dirname, '../../test/fake-agent/bin')
const owner = { id: 1, isDestroyed: () => false, catchingUp: () => undefined, send: () => {} }

beforeAll(() => {
  if (!process.env.SHOW) vi.spyOn(console, 'log').mockImplementation(() => {})
})

/** A home with a project, its terminals, and their queues. */
function open({ onTestFinished }: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'task-run-'))
  const project = join(folder, 'project')
  const logFile = join(folder, 'agent.log')
  mkdirSync(project)
  writeFileSync(join(folder, '.bashrc'), "PS1='me@here:\\w$ '\n")
  const sensing = new ScreenWatcher({ hasHooks: () => false, theme: () => 'dark' })
  const terminals = new ShellBridge({
    dataFolder: join(folder, 'data'),
    home: folder,
    environment: {
      ...plainShell(folder, `${agents}:${process.env.PATH}`),
      LANG: 'C.UTF-8',
      HOME: folder,
      FAKE_AGENT_LOG: logFile,
    },
    agentEnvironment: {},
    screens: sensing,
    providers: {
      withOwnProvider: () => ({ ok: false }),
      resolveLiveProviderId: () => null,
      mayGetAddress: () => false,
    },
    tapes: new TermTape(join(folder, 'tapes'), {}),
    sshClients: { openSsh: () => undefined, plink: () => undefined },
    presetGroups: () => [],
    broadcast: () => {},
  })
  sensing.setTerminals(terminals)
  sensing.replies.add((sessionId, data) => terminals.shellStreamStdin(sessionId, data, 'reply'))
  const queue = new TaskQueue(terminals, sensing)
  queue.initTaskQueue(join(folder, 'data', 'task-queues.sqlite3'))
  onTestFinished(() => {
    queue.dispose()
    terminals.dispose()
    sensing.dispose()
    rmSync(folder, { recursive: true, force: true })
  })

  const start = (command: string) =>
    terminals.shellStreamSpawn(owner, project, { kind: 'cli', initialCommand: command, meta: { cmd: command } })
      .sessionId

  /** What the agent did, oldest first. */
  function agentLog(): { did?: string; session?: string; prompt?: string }[] {
    if (!existsSync(logFile)) return []
    return readFileSync(logFile, 'utf8')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line))
  }
  const did = (what: string, sessionId: string) =>
    agentLog().filter((entry) => entry.did === what && entry.session === sessionId)

  async function reach(sessionId: string, ...wanted: string[]): Promise<void> {
    await vi.waitFor(() => expect(statuses(queue.taskQueueGet(sessionId))).toEqual(wanted), {
      interval: 100,
    })
  }
  return { project, terminals, sensing, queue, start, did, reach }
}

test.concurrent('each agent works through its queue, every task once, and only the user answers it', async (context) => {
  const { project, terminals, queue, start, did, reach } = open(context)
  const run = async (agent: string) => {
    const sessionId = start(agent)
    const [asking, long] = [`a [run touch ${agent}]`, 'b']
    queue.taskQueueAddBulk(sessionId, [{ title: asking }, { title: long, detail: 'long\n'.repeat(2000) }])
    await reach(sessionId, `${asking}:needs_review`, `${long}:queued`)
    // late keys such as a repeated Enter have had their time
    await new Promise((resolve) => setTimeout(resolve, 5000))
    expect(existsSync(join(project, agent))).toBe(false)
    terminals.shellStreamUserInput(sessionId, '\r')
    await reach(sessionId, `${asking}:done`, `${long}:done`)
    expect(existsSync(join(project, agent))).toBe(true)
    expect(did('took', sessionId)).toHaveLength(2)
  }
  await Promise.all(['claude', 'codex', 'gemini', 'kimi'].map(run))
})

test.concurrent('a task that was refused what it needs isn’t done, and the next one waits', async (context) => {
  const { terminals, queue, start, reach } = open(context)
  const run = async (agent: string) => {
    const sessionId = start(agent)
    const [refused, next] = [`a [run touch ${agent}]`, 'b']
    queue.taskQueueAddBulk(sessionId, [{ title: refused }, { title: next }])
    await reach(sessionId, `${refused}:needs_review`, `${next}:queued`)
    terminals.shellStreamUserInput(sessionId, '\x1b')
    await reach(sessionId, `${refused}:aborted`, `${next}:queued`)
  }
  await Promise.all(['claude', 'codex', 'gemini'].map(run))
})

test.concurrent('a question that comes late at the start is left to the user', async (context) => {
  const { project, terminals, sensing, queue, start, did, reach } = open(context)
  writeFileSync(join(project, 'fake-agent.txt'), 'start [trust 4]\n')
  const sessionId = start('claude')
  queue.taskQueueAdd(sessionId, { title: 'a [slow 1]' })
  await vi.waitFor(() => expect(sensing.agent(sessionId).hasDialog).toBe(true))
  await new Promise((resolve) => setTimeout(resolve, 5000))
  expect(sensing.agent(sessionId).hasDialog).toBe(true)
  terminals.shellStreamUserInput(sessionId, '\x1b[B')
  terminals.shellStreamUserInput(sessionId, '\r')
  await reach(sessionId, 'a [slow 1]:done')
  expect(did('took', sessionId)).toHaveLength(1)
})

test.concurrent('a question that takes the pasted text with it delays the task, which then runs once', async (context) => {
  const { project, terminals, sensing, queue, start, did, reach } = open(context)
  writeFileSync(join(project, 'fake-agent.txt'), 'start [trust paste]\n')
  const sessionId = start('gemini')
  queue.taskQueueAddBulk(sessionId, [{ title: 'a' }, { title: 'b' }])
  await vi.waitFor(() => expect(sensing.agent(sessionId).hasDialog).toBe(true))
  terminals.shellStreamUserInput(sessionId, '\r')
  await reach(sessionId, 'a:done', 'b:done')
  expect(did('took', sessionId).map(({ prompt }) => /【任务内容】(.*)/.exec(prompt ?? '')?.[1])).toEqual(['a', 'b'])
})

test.concurrent('a command runs by itself, between the tasks around it', async (context) => {
  const { queue, start, did, reach } = open(context)
  const run = async (agent: string) => {
    const sessionId = start(agent)
    queue.taskQueueAdd(sessionId, { title: 'a' })
    await vi.waitFor(() => expect(queue.taskQueueGet(sessionId).currentTaskId).toBeDefined())
    // the task has been pasted and waits for its Enter; most agents refuse this command while they work
    const answer = await queue.taskQueueRunCommand(sessionId, '/compact')
    expect(answer.ok).toBe(agent === 'claude')
    queue.taskQueueAdd(sessionId, { title: 'b' })
    await reach(sessionId, 'a:done', 'b:done')
    const prompts = did('took', sessionId).map(({ prompt = '' }) => /【任务内容】(.*)/.exec(prompt)?.[1] ?? prompt)
    expect(prompts).toEqual(answer.ok ? ['a', '/compact', 'b'] : ['a', 'b'])
  }
  await Promise.all(['claude', 'codex', 'gemini', 'kimi'].map(run))
})

test.concurrent('a command never joins what the user writes while the agent works', async (context) => {
  const { terminals, sensing, queue, start, did } = open(context)
  const sessionId = start('claude')
  queue.taskQueueAdd(sessionId, { title: 'a [slow 600]' })
  await vi.waitFor(() => expect(did('took', sessionId)).toHaveLength(1))
  terminals.shellStreamUserInput(sessionId, 'half-written')
  await vi.waitFor(() => expect(sensing.agent(sessionId).boxText).toBe('half-written'))
  expect(await queue.taskQueueRunCommand(sessionId, '/compact')).toMatchObject({ ok: false })
})

test.concurrent('a task that fails is not done, and none that would fail as well follows it', async (context) => {
  const { queue, start, reach } = open(context)
  const run = async (agent: string) => {
    const sessionId = start(agent)
    queue.taskQueueAddBulk(sessionId, [{ title: 'a [fail]' }, { title: 'b' }])
    await reach(sessionId, 'a [fail]:aborted', 'b:queued')
    const { status, items } = queue.taskQueueGet(sessionId)
    expect(status).toBe('stopped')
    expect(items[0]!.result).toContain('scripted failure')
  }
  await Promise.all(['claude', 'codex', 'gemini', 'kimi'].map(run))
})

test.concurrent('a task for an agent that is not installed says so', async (context) => {
  const { queue, start, reach } = open(context)
  const sessionId = start('no-such-agent')
  queue.taskQueueAdd(sessionId, { title: 'a' })
  await reach(sessionId, 'a:aborted')
  expect(queue.taskQueueGet(sessionId).items[0]!.result).toMatch(/^启动命令找不到/)
})

test.concurrent('a skipped task stops, and the next one arrives alone', async (context) => {
  const { queue, start, did, reach } = open(context)
  const sessionId = start('claude')
  queue.taskQueueAddBulk(sessionId, [{ title: 'a [slow 60]' }, { title: 'b' }])
  await vi.waitFor(() => expect(did('took', sessionId)).toHaveLength(1))
  queue.taskQueueSkipCurrent(sessionId)
  await reach(sessionId, 'a [slow 60]:aborted', 'b:done')
  expect(did('took', sessionId)[1]!.prompt).not.toContain('slow 60')
})
