import type { CliKind } from '@kelvaron/shared'
import type { Agent, AgentWord } from '../agents/agent.ts'
import { AGENT_OF } from '../agents/agents.ts'
import { steadyNow } from '../kit/clock.ts'
import type { ScreenModel } from './screen-model.ts'

const STATES: Readonly<Record<string, AgentWord>> = {
  idle: 'ready',
  done: 'ready',
  error: 'ready',
  working: 'working',
  blocked: 'asking',
}

const SPEAKERS = Object.entries(AGENT_OF) as [CliKind, Agent][]

/** The control sequence with which agents report their state. */
const STATE_REPORT_CODE = 7501
const STATE_REPORT_QUERY = '?'
/** Claude Code reports its state to a terminal that gives this answer to its query. */
export const STATE_REPORT_ANSWER =
  '\x1b]7501;?:states=idle,working,done,blocked,error:kinds=permission,question,auth\x1b\\'

/** As long as a program runs that it has started, such as a server, Claude Code calls itself at work, and rests. */
const ONLY_PROGRAMS_RUN = /^\d+ (?:shell|monitor)s?\b.* still running$/

/** Keeps an agent's last word about itself, from its state reports or its window title. */
export class AgentReports {
  /** Questions that come up beside the agent's own state carry an id. */
  readonly #words = new Map<string, AgentWord>()
  /** Those of them that let somebody choose. */
  readonly #choices = new Set<string>()
  /** Whose reports these are, where they tell. */
  agent: CliKind | undefined
  /** When the last report came; 0 without one. */
  at = 0
  hasLeft = false
  /** What the agent said with its last report, such as the command that it asks for. */
  message = ''
  /** Its last turn ended unfinished: somebody refused what it asked for, or interrupted it. */
  wasStopped = false
  /** Why the agent's last turn has failed, empty where it gives no reason; nothing when it hasn't. */
  failure: string | undefined

  get word(): AgentWord | undefined {
    return [...this.#words.values()].includes('asking') ? 'asking' : this.#words.get('')
  }

  /** Hears what the agents in a terminal say of themselves. `queried`: one asks whether anybody listens. */
  listenTo(
    screen: ScreenModel,
    listener: { heard: (before: AgentWord | undefined) => void; queried: () => void },
  ): void {
    const read = (isReport: () => boolean) => {
      const before = this.word
      if (isReport()) listener.heard(before)
    }
    screen.onTitle((title) => read(() => this.readTitle(title, steadyNow())))
    screen.onOsc(STATE_REPORT_CODE, (data) => {
      if (data === STATE_REPORT_QUERY) listener.queried()
      else read(() => this.readState(data, steadyNow()))
    })
  }

  /** The agent has a question of its own, whatever it reads like: yes is no permission there, but an opinion. */
  get wantsOpinion(): boolean {
    const asking = [...this.#words].filter(([, word]) => word === 'asking')
    return asking.length > 0 && asking.every(([id]) => this.#choices.has(id))
  }

  /** What the agent wants to know, where it says so. */
  get question(): string {
    return /^answer: (.*)$/s.exec(this.message)?.[1] ?? ''
  }

  /** False: the text is no report. */
  readState(data: string, now: number): boolean {
    const field = (name: string) => new RegExp(`(?:^|:)${name}=([^:]*)`).exec(data)?.[1] ?? ''
    const state = field('state')
    const id = field('id')
    // nobody is asked anything: its turn has ended, as it may not ask its model
    const isLoggedOut = field('kind') === 'auth'
    const message = Buffer.from(field('msg'), 'base64').toString()
    const isAtRest = ONLY_PROGRAMS_RUN.test(message)
    const word = isLoggedOut || isAtRest ? 'ready' : STATES[state]
    // an agent that has finished says `done` before it says `idle`
    if (id === '') this.wasStopped = state === 'idle' && (this.wasStopped || this.#isInTurn)
    if (word) this.#words.set(id, word)
    else if (state === 'clear') this.#words.delete(id)
    else return false
    if (field('kind') === 'question') this.#choices.add(id)
    else this.#choices.delete(id)
    this.hasLeft = state === 'clear' && id === ''
    this.agent = this.hasLeft ? undefined : SPEAKERS.find(([, { reports }]) => reports?.app === field('app'))?.[0]
    this.message = message
    if (!id) this.failure = state === 'error' || isLoggedOut ? this.message : undefined
    this.at = now
    return true
  }

  readTitle(title: string, now: number): boolean {
    const said = SPEAKERS.flatMap(([cli, { reports }]) =>
      (reports?.titles ?? []).flatMap(([pattern, word]) => (pattern.test(title) ? [{ cli, word }] : [])),
    )[0]
    if (!said) return false
    const { cli, word } = said
    // a title says `ready` after every end; an agent that was told yes would work on first
    this.wasStopped = word === 'ready' && (this.wasStopped || this.#words.get('') === 'asking')
    this.#words.set('', word)
    this.agent = cli
    this.at = now
    return true
  }

  get #isInTurn(): boolean {
    const word = this.#words.get('')
    return word === 'working' || word === 'asking'
  }

  forget(): void {
    this.#words.clear()
    this.#choices.clear()
    this.agent = undefined
    this.hasLeft = false
    this.message = ''
    this.wasStopped = false
    this.failure = undefined
    this.at = 0
  }
}
