#!/usr/bin/env node
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { LOOKS } from './looks.mjs'
import { FullScreen, Inline, wrap } from './painter.mjs'
import { Records } from './records.mjs'

const kind = path.basename(process.argv[1]).replace(/\..*$/, '')
const args = process.argv.slice(2)
const look = LOOKS[kind]
if (!look) throw new Error('start this through bin/claude, bin/codex, bin/gemini or bin/kimi')
process.title = kind

// ---- what it is told to do ----

const cwd = process.cwd()
const scriptFile = process.env.FAKE_AGENT_SCRIPT ?? path.join(cwd, 'fake-agent.txt')
const script = fs.existsSync(scriptFile) ? fs.readFileSync(scriptFile, 'utf8').split('\n').filter(Boolean) : []
const atStart = script[0]?.startsWith('start') ? directives(script.shift()) : []
const logFile = process.env.FAKE_AGENT_LOG ?? (fs.existsSync(scriptFile) ? `${scriptFile}.log` : undefined)

function directives(text) {
  return [...text.matchAll(/\[([a-z-]+)(?: ([^\]]*))?\]/g)].map(([, name, value]) => ({ name, value }))
}

/** One JSON line for everything received (`in`) and everything done about it (`did`). */
function log(entry) {
  if (!logFile) return
  const line = { at: Date.now(), agent: kind, session: process.env.KELVARON_SESSION_ID, ...entry }
  fs.appendFileSync(logFile, `${JSON.stringify(line)}\n`)
}

const records = new Records(kind, cwd)
if (args.includes('--help')) {
  console.log(
    `Usage: ${kind} [options] [prompt]\n\nOptions:\n  --help${kind === 'codex' ? '\n  --no-daemon\n  --no-alt-screen' : ''}`,
  )
  process.exit(0)
}
const resumes = kind === 'codex' ? args[0] === 'resume' : args.some((arg) => /^(-c|-r|--continue|--resume)$/.test(arg))
if (resumes && !records.hasHistory()) {
  console.error(kind === 'codex' ? 'Error: no saved session found' : 'No conversation found to continue')
  process.exit(1)
}
log({ did: 'started', args })

// ---- what is on screen ----

const fullScreen = look.fullScreen && !args.includes('--no-alt-screen') && !records.wantsPlainScreen()
const painter = fullScreen ? new FullScreen(process.stdout) : new Inline(process.stdout)
const history = look.header(cwd)
/** The line that the model is writing. */
let partial
let box = ''
/** What stands behind the placeholders of collapsed pastes. */
let pastes = []
let dialog
let turn
const waiting = []
let reportsState = kind === 'codex'
let isStarted = false
/** Whatever it draws now would stand in its shell. */
let hasLeft = false

function paint() {
  if (hasLeft) return
  const { columns: cols } = process.stdout
  const busy = turn && { frame: turn.frame, seconds: Math.floor((Date.now() - turn.startedAt) / 1000) }
  const below = dialog ? dialog.draw(cols, dialog.entries, dialog.cursor) : look.box(cols, box, busy, cwd, !isStarted)
  const live = [...(partial === undefined ? [] : [partial, '']), ...below].flatMap((line) => wrap(line, cols))
  painter.paint(history, live)
}

function print(...lines) {
  for (const line of lines) history.push(...wrap(line, process.stdout.columns))
}

function report(state) {
  if (reportsState)
    process.stdout.write(
      `\x1b]7501;state=${state.replace(' ', `:app=${look.app}:`)}${state.includes(' ') ? '' : `:app=${look.app}`}\x07`,
    )
  if (kind !== 'gemini') return
  const titles = { idle: '◇  Ready', done: '◇  Ready', error: '◇  Ready', working: '✦  Working…' }
  process.stdout.write(`\x1b]0;${titles[state] ?? '✋  Action Required'} (${path.basename(cwd)})\x07`)
}

// ---- a turn ----

/** Resolves with the chosen entry; Esc chooses nothing. */
function choose(question, state = 'blocked kind=permission') {
  report(state)
  return new Promise((resolve) => {
    dialog = { ...question, cursor: 0, resolve }
    paint()
  }).finally(() => {
    dialog = undefined
    paint()
  })
}

async function permission(what) {
  print(look.answer('I will do that now.', true), '')
  const answer = await choose(look.permission(what, cwd))
  const runs = answer?.does === 'run'
  log({ did: runs ? 'ran' : 'refused', what: what.command ?? what.file, entry: answer?.label })
  const lines = runs ? look.ran : look.refused
  print(...lines(what, process.stdout.columns))
  if (!runs && !look.goesOnWhenRefused) throw new Error('refused')
  report('working')
  if (!runs) return
  if (what.file) fs.writeFileSync(path.resolve(cwd, what.file), 'hello\nworld\n')
  else execFileSync('sh', ['-c', what.command], { stdio: 'ignore' })
}

async function question() {
  print(look.answer('I will do that now.', true), '')
  for (const asked of look.questions) {
    const answer = await choose(asked, 'blocked kind=question')
    log({ did: 'answered', entry: answer?.label })
  }
  report('working')
}

async function say(lines, seconds, signal) {
  let first = true
  for (const line of lines) {
    const words = seconds ? line.split(/(?<= )/) : [line]
    let written = ''
    for (const word of words) {
      written += word
      partial = look.answer(written, first)
      if (seconds) {
        paint()
        await sleep((seconds * 1000) / lines.length / words.length, undefined, { signal })
      }
    }
    print(partial)
    partial = undefined
    first = false
    // a fast printer still draws now and then
    if (!seconds && history.length % 40 === 0) {
      paint()
      await sleep(1, undefined, { signal })
    }
  }
}

const ANSWER = 'This is a scripted answer. It has a few sentences so that the stream can be seen. The work is finished.'

async function work(prompt, steps, signal) {
  const value = (name) => steps.find((step) => step.name === name)?.value
  const has = (name) => steps.some((step) => step.name === name)
  await sleep(Number(value('think') ?? 0.1) * 1000, undefined, { signal })
  for (const step of steps) {
    if (step.name === 'run') await permission({ command: step.value ?? 'touch hello.txt' })
    if (step.name === 'write') await permission({ file: step.value ?? 'notes.txt' })
    if (step.name === 'ask') await permission({ command: `true step-${steps.indexOf(step)}` })
    if (step.name === 'question') await question()
  }
  if (has('fail')) throw new Error('scripted failure')
  const text =
    has('print') || has('lines')
      ? Array.from(
          { length: Number(value('print') ?? value('lines')) },
          (_, i) => `${i + 1}. numbered line of the answer`,
        )
      : [ANSWER]
  const id = /TASK_DONE_ 紧接本任务ID（([^）]+)）/.exec(prompt)?.[1]
  if (id && !has('no-marker')) text.push('', `TASK_DONE_${id} everything asked for is done`)
  await say(text, has('print') ? 0 : Number(value('slow') ?? 0.5), signal)
  return text.join('\n')
}

async function take(prompt, hadPastes) {
  const startedAt = Date.now()
  const abort = new AbortController()
  turn = { startedAt, frame: 0, abort }
  log({ did: 'took', prompt })
  print(...look.said(prompt, process.stdout.columns))
  report('working')
  const spinner = setInterval(() => {
    turn.frame++
    if (!dialog) paint()
  }, 100)
  let answer = ''
  let stopped = false
  let failure
  try {
    await records.turnBegan(prompt, hadPastes)
    answer = await work(prompt, directives(`${prompt} ${script.shift() ?? ''}`), abort.signal)
    print(...look.ended(Math.round((Date.now() - startedAt) / 1000)))
  } catch (error) {
    const isRefused = error.message === 'refused'
    stopped = abort.signal.aborted || isRefused
    if (!stopped) failure = error.message
    if (partial) print(partial)
    if (failure) print(...look.failed(failure, process.stdout.columns))
    else if (!isRefused) print(...look.interrupted)
    partial = undefined
  }
  // an interrupted turn ends without a word to the hooks
  if (!stopped) await records.turnEnded(prompt, answer)
  clearInterval(spinner)
  turn = undefined
  log({ did: stopped ? 'stopped' : 'finished' })
  if (failure) report(kind === 'claude' ? `error msg=${Buffer.from(failure).toString('base64')}` : 'error')
  else report(stopped ? 'idle' : 'done')
  paint()
  const next = waiting.shift()
  if (next) take(next.prompt, next.hadPastes)
}

// ---- keys ----

let receivedAt = 0
let lastTextAt = 0
let lastEscapeAt = 0
let lastInterruptAt = 0

function submit() {
  if (!box.trim()) return
  const hadPastes = pastes.length > 0
  const prompt = pastes.reduce((text, paste) => text.replace(paste.label, () => paste.text), box)
  box = ''
  pastes = []
  if (turn) waiting.push({ prompt, hadPastes })
  else take(prompt, hadPastes)
  paint()
}

function paste(text) {
  if (dialog) return
  if (look.collapses(text)) {
    const label = look.collapsed(text, pastes.length + 1)
    pastes.push({ label, text })
    box += label
  } else box += text
  lastTextAt = receivedAt
}

function dialogKey(key) {
  const { entries, cursor, resolve, isUnnumbered, spaceAccepts, hasLetters } = dialog
  const pick = (index) => entries[index] && resolve(entries[index])
  if (key === '\x1b') resolve(undefined)
  else if (key === '\x1b[A' || key === '\x1b[B') {
    dialog.cursor = Math.min(entries.length - 1, Math.max(0, cursor + (key === '\x1b[A' ? -1 : 1)))
    paint()
  } else if (key === '\r' || (spaceAccepts && (key === '\n' || key === ' '))) resolve(entries[cursor])
  else if (!isUnnumbered && /^[1-9]$/.test(key)) pick(Number(key) - 1)
  else if (hasLetters && key === 'y') pick(0)
  else if (hasLetters && key === 'n') pick(entries.length - 1)
}

function quit(code = 0) {
  if (hasLeft) return
  hasLeft = true
  painter.close()
  process.stdout.write('\x1b[?2004l\x1b[?1004l')
  log({ did: 'exited' })
  records.sessionEnded().finally(() => process.exit(code))
}

async function interrupt() {
  if (turn && look.leave) {
    const answer = await choose(look.leave, 'working')
    if (answer?.does === 'cancel') turn?.abort.abort()
    if (answer?.does === 'exit') quit()
  } else if (turn) turn.abort.abort()
  else if (box) box = ''
  else if (Date.now() - lastInterruptAt < 1000) quit()
  lastInterruptAt = Date.now()
  paint()
}

function key(text) {
  if (text === '\x03') interrupt()
  else if (dialog) dialogKey(text)
  else if (text === '\r') {
    // an Enter right behind the text counts as part of what was pasted
    if (receivedAt - lastTextAt < 30) box += '\n'
    else submit()
  } else if (text === '\x1b') {
    if (turn) turn.abort.abort()
    else if (look.rewind && Date.now() - lastEscapeAt < 1000) choose(look.rewind, 'idle')
    lastEscapeAt = Date.now()
  } else if (text === '\x04' && !box) quit()
  else if (text === '\x7f') box = box.slice(0, -1)
  else if (text >= ' ' && !text.startsWith('\x1b')) {
    box += text
    lastTextAt = receivedAt
  }
}

const PASTE_END = '\x1b[201~'
let pending = ''
let lonelyEscape

function receive(chunk) {
  log({ in: chunk })
  receivedAt = Date.now()
  clearTimeout(lonelyEscape)
  pending += chunk
  takeKeys()
  if (isStarted && !dialog) paint()
}

function takeKeys() {
  while (pending) {
    if (pending.startsWith('\x1b[200~')) {
      const end = pending.indexOf(PASTE_END)
      if (end < 0) return
      paste(pending.slice(6, end).replace(/\r\n?/g, '\n'))
      pending = pending.slice(end + PASTE_END.length)
      continue
    }
    const reply = /^\x1b[\]P_]([^\x07\x1b]*)(?:\x07|\x1b\\)/.exec(pending)
    if (reply?.[1].startsWith('7501;?:')) {
      reportsState = true
      if (dialog) report('blocked kind=permission')
      else if (isStarted) report(turn ? 'working' : 'idle')
    }
    const sequence = reply ?? /^\x1b(?:\[[0-9;?<>$]*[A-Za-z~]|O.)/.exec(pending)
    if (!sequence && pending.startsWith('\x1b')) {
      lonelyEscape = setTimeout(() => {
        key('\x1b')
        const rest = pending.slice(1)
        pending = ''
        if (rest) receive(rest)
        else if (!dialog) paint()
      }, 30)
      return
    }
    const text = sequence?.[0] ?? String.fromCodePoint(pending.codePointAt(0))
    pending = pending.slice(text.length)
    if (!reply) key(text)
  }
}

// ---- start ----

process.stdin.setRawMode?.(true)
process.stdin.setEncoding('utf8')
process.stdin.on('data', receive)
process.stdout.on('resize', () => {
  painter.resized()
  paint()
})
process.on('SIGHUP', () => quit())
process.on('SIGTERM', () => quit())
process.stdout.write('\x1b[?2004h\x1b[?1004h')
if (kind === 'claude') process.stdout.write('\x1b]7501;?\x07')

for (const { name, value } of atStart) {
  if (name === 'boot') await sleep(Number(value) * 1000)
  if (name === 'die') quit(1)
  if (name === 'trust' && look.trust) {
    // Codex looks ready before it asks
    if (kind === 'codex' || value === 'paste') paint()
    if (value === 'paste') {
      report('idle')
      while (!box) await sleep(20)
    } else await sleep(Number(value ?? 0) * 1000)
    // Codex reports this question apart from its own state, Gemini calls itself ready meanwhile
    const id = kind === 'codex' ? ':id=startup/trust' : ''
    const answer = await choose(look.trust(cwd), kind === 'gemini' ? 'idle' : `blocked kind=permission${id}`)
    if (id) report('clear id=startup/trust')
    log({ did: answer?.does === 'run' ? 'trusted' : 'not trusted' })
    if (answer?.does !== 'run') quit(1)
    if (kind === 'gemini') {
      // it starts again, without what stood in its box
      print(' Gemini CLI is restarting to apply the trust changes...')
      painter.paint(history, [])
      await sleep(3000)
      box = ''
      pastes = []
    }
  }
}
isStarted = true
paint()
report('idle')
