import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { DeployStepParams } from '@kelvaron/shared'
import { afterEach, describe, expect, test } from 'vitest'
import { gcStepCommands } from '../renderer/src/deploy/cards.ts'

const folders: string[] = []
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true })
})

function tree(files: readonly string[]): string {
  const root = mkdtempSync(join(tmpdir(), 'deploy-'))
  folders.push(root)
  for (const file of files) {
    mkdirSync(join(root, file, '..'), { recursive: true })
    writeFileSync(join(root, file), file)
  }
  return root
}

/** Goes on after a failure, as a run does when its user skips. */
function runInShell(folder: string, commands: readonly string[]): void {
  execFileSync('bash', ['-c', `${commands.join('\n')}\ntrue`], { cwd: folder, stdio: 'ignore' })
}

describe('cleaning up old versions', () => {
  test('keeps the newest, whatever their names', () => {
    const root = tree([
      'live/index.html',
      'old versions/v 1/a',
      'old versions/v 2/a',
      'old versions/v 3/a',
      'old versions/1/a',
    ])
    const old = join(root, 'old versions')
    for (const [name, age] of Object.entries({ 'v 1': 30, 'v 2': 20, 'v 3': 10, '1': 5 })) {
      utimesSync(join(old, name), 1_700_000_000 - age, 1_700_000_000 - age)
    }
    runInShell(join(root, 'live'), gcStepCommands({ root: old, mode: 'count', count: 2 }).commands)
    expect(readdirSync(old)).toEqual(['1', 'v 3'])
  })

  test.each<DeployStepParams>([
    { mode: 'count', count: 1 },
    { mode: 'days', days: 1 },
  ])('deletes nothing elsewhere when its folder is gone (%o)', (params) => {
    const live = tree(['index.html', 'app/run.sh', 'conf/a.yml'])
    for (const name of readdirSync(live)) utimesSync(join(live, name), 1, 1)
    runInShell(live, gcStepCommands({ root: `${live}/gone`, ...params }).commands)
    expect(readdirSync(live)).toEqual(['app', 'conf', 'index.html'])
  })
})
