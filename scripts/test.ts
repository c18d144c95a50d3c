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
 * files whose path holds one of them, and leaves the checks to `npm run check`. Real servers and agents can miss a moment
 * on a busy machine: so what fails in a whole run is tried once more, and named at the end also if it passes then.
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
  const withThis = ['--import', import.meta.resolve('./end-with-parent.mjs')]
  const vitest = join(root, 'node_modules/vitest/vitest.mjs')
  const tries = words.length > 0 ? '--retry=0' : '--retry=1'
  const tests = spawn(process.execPath, [...withThis, vitest, 'run', ...words, tries, ...reporters], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
  })
  const code = await new Promise((resolve) => tests.on('exit', resolve))
  printCounts(report)
  return code === 0
}

interface Report extends Record<`num${string}`, number> {
  readonly testResults: readonly {
    readonly assertionResults: readonly { fullName: string; status: string; failureMessages: readonly string[] }[]
  }[]
}

/** Plain lines for whoever reads the log by machine. */
function printCounts(report: string): void {
  if (!existsSync(report)) return // the run was ended
  const counts = JSON.parse(readFileSync(report, 'utf8')) as Report
  for (const { fullName, status, failureMessages } of counts.testResults.flatMap((file) => file.assertionResults)) {
    const [first] = failureMessages
    if (status !== 'passed' || !first) continue
    console.log(`Passed only when tried again: ${fullName}\n  ${first.split('\n')[0]}`)
  }
  const skipped = (counts.numPendingTests ?? 0) + (counts.numTodoTests ?? 0)
  console.log(
    `${counts.numPassedTests} passed, ${counts.numFailedTests} failed${skipped ? `, ${skipped} skipped` : ''}`,
  )
}
