import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type DeployStepParams, OWN_BACKUPS } from '@kelvaron/shared'
import { afterEach, describe, expect, test } from 'vitest'
import { backupPrefix } from '../renderer/src/deploy/backup-card.ts'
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
  test.each([undefined, '订单 (1)'])('keeps the newest, and all that is not a backup of its own (%s)', (prefix) => {
    const backups = ['0900', '0901-07', '0902', '0903'].map((time) => `${backupPrefix(prefix)}-20260101-${time}`)
    const others = ['blog-20260101-0900', 'mysql.dump', 'bak-old']
    const root = tree(['live/index.html', ...[...others, ...backups].map((name) => `old versions/${name}/a`)])
    const old = join(root, 'old versions')
    // another configuration may give the same names
    const foreign = backups.shift()!
    others.unshift(foreign)
    writeFileSync(join(old, OWN_BACKUPS), backups.join('\n'))
    for (const [age, name] of [...others, ...backups].entries()) utimesSync(join(old, name), 1000 + age, 1000 + age)
    const { commands } = gcStepCommands({ root: old, mode: 'count', count: 2, ...(prefix && { prefix }) })
    runInShell(join(root, 'live'), commands)
    expect(readdirSync(old).sort()).toEqual([OWN_BACKUPS, ...others, ...backups.slice(1)].sort())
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
