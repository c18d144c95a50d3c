/*
 * Runs the TypeScript compiler on each listed project, Biome from the root, and two searches of
 * the sources in this process, all within one `Promise.all`. Each part prints its own complaints
 * and answers with a boolean; `check` joins them and `run` turns a false into exit code 1.
 */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { findAgentNames } from './agent-names.ts'
import { findImportFaults } from './imports.ts'

const root = join(import.meta.dirname, '..')
/**
 * The tools write into pipes and can't see a terminal themselves, so they are told whether to
 * colour. What they say ends up on stderr, hence that stream.
 */
const isTerminal = Boolean(process.stderr.isTTY)

const projects = [
  'packages/shared',
  'packages/server',
  'apps/local-cloud',
  'apps/desktop',
  'apps/desktop/renderer',
] as const

export async function run(): Promise<void> {
  if (!(await check())) process.exit(1)
  console.log('Types, lint and imports are fine')
}

/** Prints what is wrong; true when nothing is. */
export async function check(): Promise<boolean> {
  const results = await Promise.all([
    ...projects.map((project) => runTool('typescript/bin/tsc', ['--pretty', String(isTerminal), '-p', project])),
    runTool('@biomejs/biome/bin/biome', ['check', `--colors=${isTerminal ? 'force' : 'off'}`, '--error-on-warnings']),
    checkOrder(),
  ])
  return results.every((isFine) => isFine)
}

function checkOrder(): boolean {
  const faults = [...findImportFaults(root), ...findAgentNames(root)]
  if (faults.length) console.error(faults.join('\n'))
  return !faults.length
}

/** Runs the program of a package; shows what it says only when it fails. */
function runTool(program: string, args: readonly string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const tool = spawn(process.execPath, [join(root, 'node_modules', program), ...args], { cwd: root })
    const output: Buffer[] = []
    tool.stdout.on('data', (chunk) => output.push(chunk))
    tool.stderr.on('data', (chunk) => output.push(chunk))
    // `close` comes after both streams have ended, so the output is complete. A tool ended by a
    // signal has the code null and counts as failed.
    tool.on('close', (code) => {
      if (code !== 0) console.error(Buffer.concat(output).toString())
      resolve(code === 0)
    })
  })
}
