import { existsSync, globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import type { CliKind } from '@kelvaron/shared'
import xterm from '@xterm/headless'
import { expect, test } from 'vitest'
import { REAL_AGENTS } from '../real-agents/agents.ts'
import { recordedScenes } from '../real-agents/recorded-scenes.ts'
import { Recorder } from '../real-agents/recorder.ts'
import { screenLines } from '../real-agents/screen-lines.ts'
import { FAKE_AGENTS } from '../support/launch-app.ts'

const SIZE = [120, 30] as const

/** Without what differs from run to run: folders, numbers, and the word and sign for work. */
function plain(line: string): string {
  return line
    .trimEnd()
    .replace(/(?:\/[\w.-]+){2,}/g, '/folder')
    .replace(/^( *)[✻✽✶✢*·⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏] [A-Z]\w+/u, '$1* Working')
    .replace(/^✻ \w+/, '* Working')
    .replace(/parent folder \(.*?\)/, 'parent folder')
    .replace(/\d+/g, '0')
    .replace(/ +│$/, ' │')
    .replace(/ {2,}(?:⚠|\? for|sandbox|ask Kimi|@:|\/).*$/, '')
}

/** Every line that the real agent has ever drawn. */
async function recordedLines(kind: CliKind): Promise<string[]> {
  const lines = new Set<string>()
  for (const file of globSync(join(import.meta.dirname, `../fixtures/agents/${kind}-*.cast.gz`))) {
    const [header, ...events] = gunzipSync(readFileSync(file))
      .toString()
      .split('\n')
      .map((line) => JSON.parse(line))
    if (header.width !== SIZE[0]) continue
    const terminal = new xterm.Terminal({ cols: header.width, rows: header.height, allowProposedApi: true })
    for (const [, type, data] of events) {
      if (type !== 'o') continue
      await new Promise<void>((resolve) => terminal.write(data, resolve))
      for (const line of screenLines(terminal)) lines.add(plain(line))
    }
  }
  return [...lines]
}

/** The stand-in writes down when it was asked and when it was done. */
function standInModel(log: string) {
  const entries = () =>
    existsSync(log)
      ? readFileSync(log, 'utf8')
          .split('\n')
          .filter(Boolean)
          .map((line) => JSON.parse(line) as { did?: string; at: number })
      : []
  return {
    get asked() {
      return entries().filter(({ did }) => did === 'took')
    },
    get quietMs() {
      const last = entries().findLast(({ did }) => did === 'took' || did === 'finished' || did === 'stopped')
      return last?.did === 'took' ? 0 : Date.now() - (last?.at ?? 0)
    },
    onAnswer() {},
  }
}

const SCENES = ['first', 'turn', 'permission', 'question', 'interrupt', 'fail', 'exit']

/** The lines that it has drawn at the marks of a scene. */
async function play(kind: CliKind, scene: string): Promise<string[]> {
  const folder = mkdtempSync(join(tmpdir(), 'stand-in-'))
  const [home, cwd, log] = [join(folder, 'home'), join(folder, 'project'), join(folder, 'log')]
  for (const path of [home, cwd]) mkdirSync(path)
  writeFileSync(join(home, '.bashrc'), "PS1='dev@host:\\w# '\n")
  writeFileSync(join(cwd, 'fake-agent.txt'), scene === 'first' ? 'start [trust]\n' : '')
  const agent = REAL_AGENTS[kind]!
  const recorder = new Recorder({
    cwd,
    env: { HOME: home, PATH: `${FAKE_AGENTS}:${process.env.PATH}`, LANG: 'C.UTF-8', FAKE_AGENT_LOG: log },
    size: SIZE,
    model: standInModel(log),
    ready: agent.ready,
    question: agent.trust.question,
  })
  const lines: string[] = []
  for (const step of recordedScenes({ kind, agent }, folder)[scene]!.steps) {
    await recorder.play(step)
    if (step[0] === 'mark') lines.push(...(await recorder.frame()).split('\n').map(plain))
  }
  recorder.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  return lines
}

test.concurrent.each(Object.keys(REAL_AGENTS) as CliKind[])(
  'the stand-in for %s draws only what the real one has drawn',
  async (kind) => {
    const [recorded, ...drawn] = await Promise.all([recordedLines(kind), ...SCENES.map((scene) => play(kind, scene))])
    // the last line of an answer may be half drawn
    const invented = drawn.flat().filter((line) => !recorded.some((known) => known.startsWith(line)))
    expect([...new Set(invented)]).toEqual([])
  },
)
