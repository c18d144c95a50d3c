import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { AGENT_OF } from '../apps/desktop/main/agents/agents.ts'
import {
  type AgentProgram,
  chosenBy,
  providePrograms,
  refuseUnknown,
} from '../apps/desktop/test/real-agents/programs.ts'
import { TRIAL_SCENES } from '../apps/desktop/test/real-agents/trial-scenes.ts'
import { TrialStage } from '../apps/desktop/test/real-agents/trial-stage.ts'
import { build } from './build.ts'
import { useTemporaryFolder } from './temporary-folder.ts'
import { provideBrowser } from './window-program.ts'

const folder = join(import.meta.dirname, '../trials')

/** The whole application with the real agents, scene by scene. Words choose among agents and scenes. */
export async function run(words: readonly string[]): Promise<void> {
  refuseUnknown(words, Object.keys(TRIAL_SCENES))
  provideBrowser()
  if (!(await build())) process.exit(1)
  useTemporaryFolder()
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder)

  const scenes = chosenBy(words, Object.keys(TRIAL_SCENES))
  const programs = providePrograms(words)
  // the agents side by side, each with one scene after the other
  const rows = await Promise.all(
    programs.map(async (program) => {
      const results = new Map<string, string>()
      for (const scene of scenes) results.set(scene, await play(program, scene))
      return [titleOf(program), results] as const
    }),
  )
  const shown = ([agent, results]: (typeof rows)[number]) => [
    agent,
    Object.fromEntries([...results].map(([scene, fault]) => [scene, fault ? 'WRONG' : 'ok'])),
  ]
  console.table(Object.fromEntries(rows.map(shown)))
  const faults = rows.flatMap(([agent, results]) =>
    [...results].flatMap(([scene, fault]) => (fault ? `${agent}, ${scene}: ${fault}` : [])),
  )
  if (faults.length > 0) console.log(`${faults.join('\n')}\nHow it looked stands in ${folder}`)
  process.exit(faults.length > 0 ? 1 : 0)
}

/** A version that nobody has looked at yet may draw its screen differently. */
function titleOf({ kind, version }: AgentProgram): string {
  const { seenVersion } = AGENT_OF[kind]
  return `${kind} ${version}${version === seenVersion ? '' : ` (known: ${seenVersion})`}`
}

/** What went wrong, or nothing. */
async function play(program: AgentProgram, scene: string): Promise<string> {
  const startedAt = Date.now()
  const stage = await TrialStage.open(program)
  let fault = ''
  try {
    await TRIAL_SCENES[scene]?.(stage)
  } catch (error) {
    fault = error instanceof Error ? error.message : String(error)
    writeFileSync(join(folder, `${program.kind}-${scene}.txt`), `${fault}\n\n${await stage.report()}`)
  }
  await stage.close()
  const seconds = Math.round((Date.now() - startedAt) / 1000)
  console.log(`${program.kind} ${scene}: ${fault || 'ok'} (${seconds} s)`)
  return fault
}
