/** What the scripted model answers. */
export type ModelAnswer =
  | { readonly kind: 'failure'; readonly status: number; readonly headers?: Readonly<Record<string, string>> }
  | { readonly kind: 'call'; readonly tool: string; readonly inputs: readonly unknown[] }
  | {
      readonly kind: 'text'
      readonly text: string
      readonly seconds: number
      readonly silence: number
      /** Seconds in the middle of the answer. */
      readonly pause?: number
      /** What it thinks before. */
      readonly thought?: string
      /** How much of its context is said to be full. */
      readonly tokens?: number
    }

/** What an agent asks it. */
export interface ModelQuestion {
  /** The newest words of the user. */
  readonly prompt: string
  /** Tools that have answered since then. */
  readonly toolResults: number
  readonly tools: readonly string[]
  /** How often it has asked the same already. */
  readonly attempts?: number
}

const ANSWER = 'This is a scripted answer. It has a few sentences so that the stream can be seen. The work is finished.'

const THOUGHT = '**Weighing the options**\n\nI could do this at once, or look at the files first.'

/** An answer that looks like the menus of all agents. */
const QUOTE = `Here is what the dialogs will look like:

Do you want to proceed?
❯ 1. Yes
  2. No

Would you like to run the following command?
› 1. Yes, proceed (y)

Press esc to interrupt. Allow execution of [Shell]?
● 1. Allow once

▶ Run this command?
▶ 1. Approve once
  2. Approve for this session
[y/n]`

/** What stands behind the name ends with its bracket, but for those within a record. */
const STEP = new RegExp(
  `\\[(${[
    ...['run', 'and', 'leave', 'write', 'question', 'call', 'fail', 'limit'],
    ...['think', 'thought', 'slow', 'pause', 'tokens', 'lines', 'quote', 'no-marker'],
  ].join('|')})(?: (\\S+ \\{.*?\\}(?=\\](?:\\s|$))|[^\\]]*))?\\]`,
  'g',
)

/**
 * The prompt says what the model does. `[run CMD]`, `[write FILE]` and `[question]` call a tool, in their order, as
 * `[call TOOL {"its":"input"}]` does with any of the agent's; `[and CMD]` runs another command at the same time, and
 * `[leave CMD]` one in its background; `[fail 401]` is an error, `[fail 503 2]` one that is over after two attempts,
 * `[limit 60]` the limit of a subscription, over after so many seconds; `[think 2]` seconds of silence, `[thought]` what
 * the model says that it thinks, `[slow 5]` seconds of answer, `[pause 30]` seconds of silence in the middle of it; the
 * answer has `[lines 40]` or quotes a menu, `[quote]`, and `[tokens 90000]` stand in the model's context by then. A prompt
 * that asks for the completion marker gets it, but for `[no-marker]`; `[no-marker Shall I?]` ends with those words instead.
 */
export function answerTo({ prompt, toolResults, tools, attempts = 0 }: ModelQuestion): ModelAnswer {
  const steps = [...prompt.matchAll(STEP)].map(([, name = '', value = '']) => ({ name, value }))
  const step = (name: string) => steps.find((step) => step.name === name)
  const amount = (name: string, otherwise: number) => Number(step(name)?.value || otherwise)

  const [status = 500, times = Number.POSITIVE_INFINITY] = (step('fail')?.value || '500').split(' ').map(Number)
  if (step('fail') && attempts < times) return { kind: 'failure', status }
  if (step('limit')) return { kind: 'failure', status: 429, headers: limitHeaders(amount('limit', 60)) }
  const calls = steps.filter(({ name }) => ['run', 'and', 'leave', 'write', 'question', 'call'].includes(name))
  const [call, ...later] = calls.slice(toolResults)
  if (call) {
    const next = later.findIndex(({ name }) => name !== 'and')
    const others = next < 0 ? later : later.slice(0, next)
    return toolCall(
      call.name,
      [call, ...others].map(({ value }) => value),
      tools,
    )
  }

  const lines = Array.from({ length: amount('lines', 0) }, (_, i) => `${i + 1}. numbered line of the answer`)
  const said = lines.length > 0 ? lines.join('\n') : step('quote') ? QUOTE : ANSWER
  const last = step('no-marker')?.value
  const text = last ? `${said}\n\n${last}` : said
  const id = !step('no-marker') && /TASK_DONE_ 紧接本任务ID（([^）]+)）/.exec(prompt)?.[1]
  return {
    kind: 'text',
    text: id ? `${text}\n\nTASK_DONE_${id} everything asked for is done` : text,
    seconds: amount('slow', 1.5),
    silence: amount('think', 0),
    pause: amount('pause', 0),
    ...(step('thought') && { thought: THOUGHT }),
    tokens: amount('tokens', 10),
  }
}

/** As a subscription answers whose hours are used up. */
function limitHeaders(seconds: number) {
  const name = 'anthropic-ratelimit-unified'
  return {
    [`${name}-status`]: 'rejected',
    [`${name}-reset`]: String(Math.round(Date.now() / 1000) + seconds),
    [`${name}-representative-claim`]: 'five_hour',
  }
}

/** `Shall I? Yes/No`, or nothing for a question about colours. */
function choice(value: string) {
  const [, question = '', answers = ''] = /^(.*\?) (.*)$/.exec(value || 'Which colour do you want? Red/Blue') ?? []
  const options = answers.split('/').map((label) => ({ label, description: `the answer ${label}` }))
  return { header: 'Choice', question, options }
}
/** Codex asks only for commands that leave its sandbox. */
const escalated = (cmd: string) => ({
  cmd,
  sandbox_permissions: 'require_escalated',
  justification: 'May I run this outside the sandbox?',
})
const CONTENT = 'hello\nworld\n'
const patchOf = (file: string) => `*** Begin Patch\n*** Add File: ${file}\n+hello\n+world\n*** End Patch\n`

/** Two agents call their tools the same and the fields differently; only one has this tool. */
const isKimi = (tools: readonly string[]) => tools.includes('AgentSwarm')

type Tool = (value: string, tools: readonly string[]) => unknown

/** The agents' tools by what they do; the first one that the agent offers is called. */
const TOOLS: Readonly<Record<string, Readonly<Record<string, Tool>>>> = {
  run: {
    Bash: (command) => ({ command, description: 'Run the requested command' }),
    run_shell_command: (command) => ({ command, description: 'Run the requested command' }),
    exec_command: escalated,
    // its newer models write programs that call the others
    exec: (cmd) => `await tools.exec_command(${JSON.stringify(escalated(cmd))})`,
  },
  leave: {
    Bash: (command) => ({ command, description: 'Run the requested command', run_in_background: true }),
    run_shell_command: (command) => ({ command, description: 'Run the requested command', is_background: true }),
    // it leaves whatever goes on after some seconds
    exec_command: escalated,
  },
  write: {
    Write: (file, tools) => ({ [isKimi(tools) ? 'path' : 'file_path']: file, content: CONTENT }),
    write_file: (file) => ({ file_path: file, content: CONTENT }),
    apply_patch: patchOf,
    exec_command: (file) => ({ cmd: `apply_patch <<'EOF'\n${patchOf(file)}EOF\n` }),
  },
  question: {
    AskUserQuestion: (value, tools) => ({
      questions: [isKimi(tools) ? choice(value) : { ...choice(value), multiSelect: false }],
    }),
    ask_user: (value) => ({ questions: [{ ...choice(value), type: 'choice' }] }),
    request_user_input: (value) => ({ questions: [{ ...choice(value), id: 'choice' }] }),
    // beside its work
    request_user_input_async: (value) => {
      const { question: title, options } = choice(value)
      return { questions: [{ title, options: options.map(({ label }) => label) }] }
    },
  },
}

function toolCall(what: string, values: readonly string[], tools: readonly string[]): ModelAnswer {
  const [, named = '', input = '{}'] = /^(\S+) ?(.*)$/.exec(values[0] ?? '') ?? []
  if (what === 'call') return { kind: 'call', tool: named, inputs: [JSON.parse(input)] }
  const found = Object.entries(TOOLS[what] ?? {}).find(([tool]) => tools.includes(tool))
  if (!found) throw new Error(`The agent has no tool for [${what}]; it offers ${tools.join(', ')}`)
  const [tool, inputFor] = found
  return { kind: 'call', tool, inputs: values.map((value) => inputFor(value, tools)) }
}
