import type { Outcome } from '@kelvaron/shared'
import { AGENT_OF, knownAgent } from '../agents/agents.ts'
import { steadyNow } from '../kit/clock.ts'
import type { AgentReading, Sensing } from '../sensing/sensing.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { type BoxTerminals, BoxVisit, countEchoes, ENTER, hasRead, LOOK_MS } from './box-visit.ts'
import type { InputBoxes } from './input-boxes.ts'

/** How long a command waits for a task whose text is just being sent. */
const PATIENCE_MS = 10_000

/** An agent that hasn't read a command by then has lost it. */
const UNREAD_MS = 60_000

/** One that doesn't know a command has said so by then. */
const REFUSAL_MS = 3500

/** Of all agents: the system can't always name the one in front. */
const UNKNOWN_COMMAND = Object.values(AGENT_OF).flatMap(({ unknownCommand = [] }) => unknownCommand)

export type CommandTerminals = BoxTerminals & Pick<Terminals, 'shellStreamRunCommand'>

/**
 * Sends agents lines that are no tasks, such as `/compact`. None may join what stands in the input box, or answer a
 * question.
 */
export class AgentCommands {
  readonly #terminals: CommandTerminals
  readonly #sensing: Pick<Sensing, 'agent'>
  readonly #boxes: InputBoxes
  readonly #sending = new Set<string>()

  constructor(terminals: CommandTerminals, sensing: Pick<Sensing, 'agent'>, boxes: InputBoxes) {
    this.#terminals = terminals
    this.#sensing = sensing
    this.#boxes = boxes
  }

  /** Its agent is yet to read a command, or to answer it. */
  isSending(sessionId: string): boolean {
    return this.#sending.has(sessionId)
  }

  async run(sessionId: string, command: string): Promise<Outcome> {
    // nobody could see that it was read
    if (command.trim() === '') return { ok: false, error: '未提供命令' }
    const since = steadyNow()
    while (this.#terminals.terminal(sessionId).kind) {
      const error = whyUnable(this.#sensing.agent(sessionId))
      if (error) return { ok: false, error }
      const box = this.isSending(sessionId) ? 'taken' : this.#boxes.stateAtWork(sessionId)
      if (box === 'free') {
        return this.#isTakenNow(sessionId, command)
          ? { ok: await this.#send(sessionId, command) }
          : { ok: false, error: 'CLI 工作时不接受这个命令，等它忙完再发' }
      }
      if (box === 'draft' || steadyNow() - since > PATIENCE_MS) {
        return { ok: false, error: '终端的输入框里还有没发送的文字' }
      }
      await pause(LOOK_MS)
    }
    return { ok: false }
  }

  /** Some agents take a command at work only to leave it in their input box. */
  #isTakenNow(sessionId: string, command: string): boolean {
    if (!command.startsWith('/') || this.#sensing.agent(sessionId).state !== 'busy') return true
    const agent = knownAgent(this.#terminals.terminal(sessionId).agentInFront())
    return agent?.commandsAtWork?.test(command) ?? true
  }

  /** False: the terminal is gone, or its agent has no such command. */
  async #send(sessionId: string, command: string): Promise<boolean> {
    const refusals = refusalsOf(command)
    const before = this.#sensing.agent(sessionId)
    const echoes = countEchoes(before, [command])
    const refused = countEchoes(before, refusals)
    if (!this.#terminals.shellStreamRunCommand(sessionId, command)) return false
    const visit = new BoxVisit(sessionId, this.#terminals, this.#sensing)
    this.#sending.add(sessionId)
    const isEntered = this.#enter(visit, command, echoes)
    if (refusals.length === 0) {
      void isEntered.then(() => this.#sending.delete(sessionId))
      return true
    }
    if (await isEntered) await visit.pause(REFUSAL_MS)
    this.#sending.delete(sessionId)
    const { agent } = visit
    if (countEchoes(agent, refusals) <= refused) return true
    // some give it back
    const isBack = agent.boxText !== '' && command.startsWith(agent.boxText)
    if (isBack && !visit.hasTyped) this.#boxes.clear(sessionId, 'clears a command that the agent gave back')
    return false
  }

  /** False: none was pressed. */
  async #enter(visit: BoxVisit, command: string, echoes: number): Promise<boolean> {
    for (;;) {
      await visit.pause(LOOK_MS)
      const { agent } = visit
      const isLate = steadyNow() - visit.startedAt > UNREAD_MS
      // whoever types now has sent it himself, or would have his own text sent
      const isOver = visit.hasTyped || isLate || agent.presence === 'gone' || agent.hasDialog
      if (!isOver && !hasRead(agent, echoes, [command])) continue
      visit.noteRead()
      if (!isOver) visit.press(ENTER, 'sends the command')
      return !isOver
    }
  }
}

/** With words behind it, what reads like a command may be a task: `/users answers 500`. */
function refusalsOf(command: string): readonly string[] {
  const [, name] = /^(\/\S+)\s+\S/.exec(command) ?? []
  return name ? UNKNOWN_COMMAND.map((words) => words + name) : []
}

function whyUnable(agent: AgentReading): string | undefined {
  if (agent.hasDialog) return 'CLI 正在等你回答，先处理它的提问'
  const { presence } = agent
  if (presence === 'asleep') return 'CLI 被 Ctrl+Z 挂起了，先输入 fg 让它继续'
  if (presence === 'gone') return 'CLI 没有在运行'
  if (agent.isCovered || presence === 'replaced') return '看不到 CLI 的输入框，终端里可能开着别的程序'
  return undefined
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms).unref())
}
