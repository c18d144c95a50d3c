/*
 * Plays scenes with real agent programs against a local model server and stores each recording as
 * a packed fixture. `run` picks programs and scenes by the given words; `record` builds a
 * throwaway home, project and temporary folder for one scene, plays its steps and clears
 * everything away. A scene that fails is reported and the others still get their turn.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { endProgramsOf, furnishHome, makeProject } from '../apps/desktop/test/real-agents/home.ts'
import { ModelServer } from '../apps/desktop/test/real-agents/model-server.ts'
import {
  type AgentProgram,
  chosenBy,
  providePrograms,
  refuseUnknown,
} from '../apps/desktop/test/real-agents/programs.ts'
import { recordedScenes, type Scene } from '../apps/desktop/test/real-agents/recorded-scenes.ts'
import { Recorder } from '../apps/desktop/test/real-agents/recorder.ts'

const folder = join(import.meta.dirname, '../apps/desktop/test/fixtures/agents')

/**
 * Agents draw the path of their folder, so it must say nothing of this machine; and Codex asks for nothing that it writes
 * to the folder for temporary files.
 */
const rootOf = (kind: string) => `/var/tmp/dev-${kind}`

/** Renews what the tests know of the real agents' screens. Words choose among agents and scenes. */
export async function run(words: readonly string[]): Promise<void> {
  const programs = providePrograms(words)
  refuseUnknown(
    words,
    programs.flatMap((program) => Object.keys(recordedScenes(program, rootOf(program.kind)))),
  )
  // Programs run side by side, but the scenes of one program take turns: they share the folder
  // from `rootOf`, which each scene creates and removes.
  await Promise.all(
    programs.map(async (program) => {
      const scenes = recordedScenes(program, rootOf(program.kind))
      for (const name of chosenBy(words, Object.keys(scenes))) await record(program, name, scenes[name]!)
    }),
  )
  // Without an argument this exits with `process.exitCode`, which is 1 once a scene has failed.
  process.exit()
}

async function record(program: AgentProgram, name: string, scene: Scene): Promise<void> {
  const { kind, version, agent } = program
  const root = rootOf(kind)
  const [home, cwd, temporary] = [join(root, 'home'), join(root, 'project'), join(root, 'tmp')]
  // refused when somebody else is at it
  mkdirSync(root)
  for (const path of [home, temporary]) mkdirSync(path)
  makeProject(cwd)
  const model = await ModelServer.start()
  const { isNewUser = false, isInChinese = false, hasFewColours, size = [120, 30], steps } = scene
  furnishHome(home, program, { modelUrl: model.url, trusted: isNewUser ? [] : [cwd], isNewUser, isInChinese })
  const env = {
    HOME: home,
    TMPDIR: temporary,
    TERM: 'xterm-256color',
    LANG: 'C.UTF-8',
    SHELL: '/bin/bash',
    USER: 'dev',
    ...(!hasFewColours && { COLORTERM: 'truecolor' }),
  }
  const recorder = new Recorder({ cwd, env, size, model, ready: agent.ready, question: agent.trust.question })
  try {
    for (const step of steps) await recorder.play(step)
    // Written only after every step has been played, so a scene that fails in a step leaves the
    // earlier fixture as it was.
    writeFileSync(join(folder, `${kind}-${name}.cast.gz`), recorder.pack(`${kind}-${name}`, version))
    console.log(`${kind} ${version}: ${name}`)
  } catch (error) {
    console.error(`${kind} ${name}: ${error}\n${recorder.screen()}`)
    process.exitCode = 1
  }
  // Recorder and programs end before the model server they talk to, and the folder goes last, when
  // they no longer write to it. It has to go: the next scene's `mkdirSync(root)` throws if it
  // still exists. The retries cover files that appear or stay busy during the removal.
  recorder.close()
  await endProgramsOf(home)
  await model.close()
  rmSync(root, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
