import { spawn } from 'node:child_process'
import { existsSync, globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { APPLICATION_TESTS } from '../vitest.config.ts'
import { build } from './build.ts'
import { check } from './check.ts'
import { useTemporaryFolder } from './temporary-folder.ts'
import { provideBrowser } from './window-program.ts'

const root = join(import.meta.dirname, '..')

/**
 * Everything is tried even after a failure, so that one run tells all. With words, `npm test tasks`, it runs the test
 * files whose path holds one of them, and leaves the checks to `npm run check`.
 */
export async function run(words: readonly string[] = []): Promise<void> {
  provideBrowser()
  const [isBuilt, isChecked] = await Promise.all([needsBuild(words) ? build() : true, words.length > 0 || check()])
  const isTested = isBuilt && (await runTests(words))
  if (!isBuilt) console.error('The build failed, so no test ran')
  if (!isChecked) console.error('The checks failed; what they found stands above the tests')
  process.exit(isBuilt && isChecked && isTested ? 0 : 1)
}

function needsBuild(words: readonly string[]): boolean {
  const files = globSync([...APPLICATION_TESTS], { cwd: root })
  return words.length === 0 || files.some((file) => words.some((word) => file.includes(word)))
}

async function runTests(words: readonly string[]): Promise<boolean> {
  const report = join(useTemporaryFolder(), 'report.json')
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`]
  // a run that was ended would otherwise go on, beside the next one and with the same accounts
  const withThis = ['--import', join(root, 'scripts/end-with-parent.mjs')]
  const vitest = join(root, 'node_modules/vitest/vitest.mjs')
  const tests = spawn(process.execPath, [...withThis, vitest, 'run', ...words, ...reporters], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
  })
  const code = await new Promise((resolve) => tests.on('exit', resolve))
  printCounts(report)
  return code === 0
}

/** One plain line for whoever reads the log by machine. */
function printCounts(report: string): void {
  if (!existsSync(report)) return // the run was ended
  const counts = JSON.parse(readFileSync(report, 'utf8')) as Record<string, number>
  const skipped = (counts.numPendingTests ?? 0) + (counts.numTodoTests ?? 0)
  console.log(
    `${counts.numPassedTests} passed, ${counts.numFailedTests} failed${skipped ? `, ${skipped} skipped` : ''}`,
  )
}
