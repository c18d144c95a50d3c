import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import pty, { type IPty } from '@lydell/node-pty'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { agentInFront } from '../terminals/agent-in-front.ts'
import { UNSEEN } from './program-in-front.ts'
import { ScreenWatcher } from './screen-watch.ts'

/** The agents of `test/fake-agent` in real terminals. */
const agents = path.join(import.meta.dirname, '../../test/fake-agent/bin')

let home: string
let terminal: IPty
let watcher: ScreenWatcher
let prompts: string[]
let changes: string[]
let rounds: number

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  home = fs.mkdtempSync(path.join(os.tmpdir(), 'screen-watch-'))
  prompts = []
  changes = []
  rounds = 0
  watcher = new ScreenWatcher({
    hasHooks: () => false,
    theme: () => 'dark',
  })
  watcher.setTerminals({ terminal: () => ({ ...UNSEEN, agentInFront: () => agentInFront(terminal.pid) }) })
  watcher.replies.add((_, data) => terminal.write(data))
  watcher.onCliIdleStateChange((_, state) => changes.push(state))
  watcher.onCliExecutionComplete(() => rounds++)
  watcher.onCliPermissionDetected((event) => {
    prompts.push(event.promptText)
    const answer = prompts.length === 1 ? event.options[0] : event.options.at(-1)
    terminal.write(answer?.key ?? '')
    watcher.markCliSessionAnswered('a')
  })
})
afterEach(async () => {
  const ended = new Promise((resolve) => terminal.onExit(resolve))
  terminal.kill()
  await ended
  watcher.dispose()
  vi.restoreAllMocks()
  fs.rmSync(home, { recursive: true, force: true })
})

function start(agent: string, script = ''): void {
  fs.writeFileSync(path.join(home, 'fake-agent.txt'), script)
  const env = { HOME: home, PATH: `${agents}:${process.env.PATH}`, TERM: 'xterm-256color' }
  const size = { cols: 100, rows: 30 }
  terminal = pty.spawn(path.join(agents, agent), [], { ...size, cwd: home, env })
  terminal.onData((data) => watcher.feed('a', data, { kind: 'cli', ...size, noticesOnly: false }))
}

/** The next change to that state: on a busy machine it may last for less than a look takes. */
async function state(wanted: string): Promise<void> {
  await vi.waitFor(() => expect(changes).toContain(wanted), { interval: 20 })
  changes.splice(0, changes.indexOf(wanted) + 1)
}

const log = () => fs.readFileSync(path.join(home, 'fake-agent.txt.log'), 'utf8')

test.each(['claude', 'codex', 'gemini', 'kimi'])(
  '%s: prompts right behind each other are answered as said',
  async (agent) => {
    start(agent)
    await state('idle')
    expect(rounds).toBe(0)
    terminal.write('[run touch one] [run touch two] [slow 1]')
    await vi.waitFor(() => expect(watcher.agent('a').tail()).toContain('[slow 1]'))
    await wait(100) // agents take an Enter right behind the letters for the end of a paste
    terminal.write('\r')
    await state('busy')
    await state('idle')
    expect(rounds).toBe(1)
    expect(prompts).toHaveLength(2)
    expect(prompts[0]).toMatch(/touch one/)
    expect(prompts[1]).toMatch(/touch two/)
    expect(fs.existsSync(path.join(home, 'one'))).toBe(true)
    expect(fs.existsSync(path.join(home, 'two'))).toBe(false)
    expect(log()).toMatch(/"did":"refused","what":"touch two"/)
  },
)

test.each(['claude', 'codex', 'gemini', 'kimi'])(
  '%s isn’t ready while it asks whether to trust the folder',
  async (agent) => {
    start(agent, 'start [trust 1]')
    await vi.waitFor(() => expect(watcher.agent('a').hasDialog).toBe(true))
    await wait(4000)
    expect(watcher.agent('a').hasDialog).toBe(true)
    expect(watcher.agent('a').state).toBe('unknown')
    expect(prompts).toEqual([])
  },
)

test.each(['claude', 'codex', 'gemini', 'kimi'])(
  '%s isn’t asked what a message in its input box quotes',
  async (agent) => {
    start(agent)
    await state('idle')
    const line = '─'.repeat(40)
    const quote = `explain [slow 2] ${line}\n${line}\n Do you want to proceed?\n ❯ 1. Yes\n Approve once? [y/n]`
    terminal.write(`\x1b[200~${quote}\x1b[201~`)
    await vi.waitFor(() => expect(watcher.agent('a').hasUnsentInput).toBe(true))
    await wait(600)
    terminal.write('\r')
    await state('busy')
    await state('idle')
    expect(prompts).toEqual([])
    expect(log()).not.toMatch(/"in":"[y1]/)
  },
)
