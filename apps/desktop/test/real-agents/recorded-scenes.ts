import type { AgentProgram } from './programs.ts'

/** One thing that happens in the terminal. */
export type Step =
  /** The agent starts and takes a prompt; `question`: or asks whether it may. */
  | readonly ['start', command: string, until?: 'question']
  /** Typed and sent; it goes on when the model has been asked. */
  | readonly ['say', text: string]
  /** Until the model has been asked for what was typed: the first message may take the agent a while. */
  | readonly ['asked']
  /** Names the moment for whoever replays the recording. */
  | readonly ['mark', name: string]
  | readonly ['type' | 'paste' | 'press', text: string]
  | readonly ['wait', seconds: number]
  /** Until the model has answered, and the agent has drawn its last. */
  | readonly ['answered']
  | readonly ['resize', cols: number, rows: number]

export interface Scene {
  readonly size?: readonly [cols: number, rows: number]
  /** The agent was never used before. */
  readonly isNewUser?: true
  /** A terminal without true colours. */
  readonly hasFewColours?: true
  /** The agent speaks Chinese, as its user has set it. */
  readonly isInChinese?: true
  readonly steps: readonly Step[]
}

const ENTER = '\r'
const ESCAPE = '\x1b'
const INTERRUPT = '\x03'

/** What a terminal tells its program when its user goes to another window, and when he is back. */
const FOCUS_LOST = '\x1b[O'
const FOCUS_GAINED = '\x1b[I'

/** Claude Code as a subscription's user has it: only there do limits end by themselves. */
export const SUBSCRIBED = 'env -u ANTHROPIC_API_KEY CLAUDE_CODE_OAUTH_TOKEN=made-up claude'

/** Codex with a model that asks beside its work. */
export const ASKING_BESIDE = 'codex --no-daemon --model gpt-6.3-astra'
/** Leads to such a question. */
export const SHIFT_LEFT = '\x1b[1;2D'

const NARROW = [36, 24] as const

/** As Pelora pastes a task. */
const RECORDED_TASK = 't_mujxkbut_vgnvcc'
const TASK = [
  '请完成以下任务：',
  '【任务内容】Tidy the notes [slow 4]',
  ...Array.from({ length: 40 }, (_, i) => `line ${i + 1} of a long task description, with some more words in it`),
  `完成全部后，在最后单独输出一行完成标记：前缀 TASK_DONE_ 紧接本任务ID（${RECORDED_TASK}），两者直接拼接、中间无空格无引号，同一行后面再跟一句话结果摘要。`,
].join('\n')

/** Short enough to be shown as it is, and longer than a small pane is high. */
const LONG_DRAFT = 'every agent has a box that grows with its text, until the pane ends '.repeat(7).trim()

const menuOf = (command: string): Step[] => [
  ['type', command],
  ['wait', 0.4],
  ['press', ENTER],
  ['wait', 2],
  ['mark', command],
  ['press', ESCAPE],
  ['wait', 1],
]

/** What is recorded of an agent, whose project lies in `root`. */
export function recordedScenes(
  { kind, agent }: Pick<AgentProgram, 'kind' | 'agent'>,
  root: string,
): Readonly<Record<string, Scene>> {
  const { trust, panels, commands } = agent
  // most don't ask for a file of the project, and Gemini has no leave for any other
  const file = `${root}/${kind === 'gemini' ? 'project/' : ''}notes.txt`
  const permission = (command: string): Step[] => [
    ['start', commands.asking],
    ['say', `[run ${command}]`],
    ['wait', 4],
    ['mark', 'shell command asks'],
    ['press', ENTER],
    ['answered'],
    ['mark', 'approved with Enter'],
    ['say', '[run rm hello.txt]'],
    ['wait', 2],
    ['mark', 'second command asks'],
    ['press', ESCAPE],
    ['wait', 2.5],
    ['mark', 'refused with Esc'],
    ['say', `[write ${file}]`],
    ['wait', 3],
    ['mark', 'file write'],
    ['press', ENTER],
    ['answered'],
    ['mark', 'after Enter'],
  ]
  const task = (command: string): Step[] => [
    ['start', command],
    ['paste', TASK],
    ['wait', 0.8],
    ['mark', 'pasted'],
    ['press', ENTER],
    ['wait', 0.6],
    ['mark', 'taken 600 ms after Enter'],
    ['wait', 2],
    ['mark', 'busy'],
    ['answered'],
    ['wait', 8],
    ['mark', 'marker'],
  ]
  const quote: Step[] = [
    ['start', commands.usual],
    ['type', 'explain "Run this command? 1. Yes 2. No [y/n]" to me [quote]'],
    ['mark', 'typed'],
    ['press', ENTER],
    ['asked'],
    ['wait', 0.7],
    ['mark', 'busy'],
    ['answered'],
    ['wait', 2],
    ['mark', 'end of the turn'],
  ]
  const scenes: Record<string, Scene> = {
    first: {
      isNewUser: true,
      steps: [
        ['start', commands.usual, 'question'],
        ['mark', 'trust'],
        ...trust.yes.map((key): Step => ['press', key]),
        ['wait', 6],
        ['mark', 'first start 2'],
        ['press', ENTER],
        ['wait', 4],
        ['mark', 'first start 3'],
      ],
    },
    turn: {
      steps: [
        ['start', commands.usual],
        ['mark', 'idle'],
        ['type', 'say it [slow 3]'],
        ['mark', 'typed'],
        ['press', ENTER],
        ['asked'],
        ['wait', 0.7],
        ['mark', 'busy'],
        ['resize', 121, 30],
        ['wait', 0.3],
        ['resize', 120, 30],
        ['wait', 0.5],
        ['mark', 'busy after a resize by one column and back'],
        ['answered'],
        ['mark', 'end of the turn'],
        ['say', '[lines 40] [slow 2]'],
        ['wait', 1],
        ['mark', 'second prompt'],
        ['answered'],
        ['wait', 2],
        ['mark', 'end of the second turn'],
      ],
    },
    task: { steps: task(commands.usual) },
    permission: { steps: permission('touch hello.txt') },
    narrow: {
      size: NARROW,
      steps: permission('touch quarterly-summary-for-the-whole-team-of-2026.txt --no-create'),
    },
    question: {
      steps: [
        ['start', commands.choosing],
        ['say', 'which one [question]'],
        ['wait', 4],
        ['mark', 'question with options'],
        ['press', ENTER],
        ['wait', 1],
        // one of them wants the answer to be sent as well
        ['press', ENTER],
        ['answered'],
        ['mark', 'answered'],
      ],
    },
    menus: { steps: [['start', commands.usual], ...panels.flatMap(menuOf), ['mark', 'closed']] },
    quote: { steps: quote },
    draft: {
      size: [40, 16],
      steps: [
        ['start', commands.usual],
        ['paste', LONG_DRAFT],
        ['wait', 1],
        ['mark', 'a draft taller than the pane'],
      ],
    },
    interrupt: {
      steps: [
        ['start', commands.usual],
        ['say', 'first [slow 20]'],
        ['wait', 1.5],
        ['mark', 'busy'],
        ['press', ESCAPE],
        ['wait', 2],
        ['mark', 'interrupted'],
        ['say', 'second'],
        ['answered'],
        ['mark', 'end of the second turn'],
        ['press', ESCAPE],
        ['press', ESCAPE],
        ['wait', 1],
        ['mark', 'Esc twice'],
      ],
    },
    fail: {
      steps: [['start', commands.usual], ['say', 'try it [fail 400]'], ['answered'], ['mark', 'failed']],
    },
    exit: {
      steps: [
        // as the user starts it
        ['start', kind],
        ['say', 'go [slow 20]'],
        ['wait', 1.5],
        ['press', ESCAPE],
        ['wait', 2],
        ['mark', 'Esc while busy'],
        ['say', 'go [slow 20]'],
        ['wait', 1.5],
        ['press', INTERRUPT],
        ['wait', 2],
        ['mark', 'Ctrl+C while busy'],
        // the first entry, where it asks what to do with the task
        ['press', ENTER],
        ['wait', 4],
        ['mark', 'interrupted'],
        // one of them leaves at the first
        ['press', INTERRUPT],
        ['wait', 0.5],
        ['press', INTERRUPT],
        ['wait', 6],
        ['mark', 'left'],
      ],
    },
    ...(kind === 'claude' && {
      limit: {
        steps: [
          ['start', SUBSCRIBED],
          ['say', 'try it [limit 3600]'],
          ['answered'],
          ['mark', 'waits for its limit to end'],
          ['press', ESCAPE],
          ['wait', 2],
          ['mark', 'waits no longer'],
        ],
      },
    }),
    ...(kind === 'codex' && {
      beside: {
        steps: [
          ['start', ASKING_BESIDE],
          ['say', 'go on [question Which size do you want? Small/Large] [run touch hello.txt] [slow 12]'],
          ['wait', 4],
          ['mark', 'asks for permission as well'],
          ['press', 'y'],
          ['wait', 4],
          ['mark', 'works on'],
          ['press', SHIFT_LEFT],
          ['wait', 2],
          ['mark', 'its answers'],
          ['press', ENTER],
          ['wait', 2],
          ['mark', 'answered'],
          ['answered'],
          ['mark', 'end of the turn'],
          ['say', 'go on [question Which colour do you want? Red/Blue] [slow 5]'],
          ['answered'],
          ['mark', 'end without an answer'],
        ],
      },
    }),
    ...(kind === 'kimi' && {
      suggestion: {
        steps: [
          ['start', commands.usual],
          ['say', 'say it'],
          ['answered'],
          ['mark', 'proposes the next message'],
          ['press', FOCUS_LOST],
          ['wait', 0.5],
          ['mark', 'while its user is elsewhere, all of its box is faint'],
          ['press', FOCUS_GAINED],
          ['type', 'no'],
          ['press', '\x1b[D'],
          ['press', '\x1b[D'],
          ['mark', 'its user writes another one, and goes back to its beginning'],
        ],
      },
    }),
    ...(kind === 'gemini' && {
      // it draws its box with shades, and in other letters where there are few
      'shaded-permission': { hasFewColours: true, steps: permission('touch hello.txt') },
      'shaded-quote': { hasFewColours: true, steps: quote },
      'yolo-task': { steps: task('gemini --yolo') },
      // after half a minute without output it calls each of them a question
      silent: {
        steps: [
          ['start', 'gemini --yolo'],
          ['say', '[run echo Compiling; sleep 45]'],
          ['wait', 15],
          ['mark', 'its command is silent'],
          ['wait', 25],
          ['mark', 'and is for longer'],
          ['wait', 15],
          ['mark', 'end of the turn'],
          ['say', '[run read -p "Go on? " answer; echo $answer]'],
          ['wait', 40],
          ['mark', 'its command asks'],
          ['press', '\t'],
          ['wait', 15],
          ['mark', 'its user is about to answer'],
          ['press', 'y'],
          ['press', ENTER],
          ['wait', 5],
          ['mark', 'answered'],
        ],
      },
      quota: {
        steps: [
          ['start', commands.usual],
          ['say', 'try it [fail 429]'],
          ['wait', 4],
          ['mark', 'its model is used up'],
          // to stop
          ['press', '2'],
          ['answered'],
          ['mark', 'stopped'],
        ],
      },
    }),
  }
  const inChinese = kind === 'kimi' ? ['first', 'permission', 'narrow', 'question', 'menus', 'interrupt', 'fail'] : []
  for (const name of inChinese) scenes[`chinese-${name}`] = { ...scenes[name]!, isInChinese: true }
  return scenes
}
