import {
  existsSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deployTarget, read } from '@kelvaron/shared'
import { afterAll, beforeAll, expect, type TestContext, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import type { AccountKind } from '../../../test/support/real-server/accounts.ts'
import { canMakeUsers, canServe, RealServer } from '../../../test/support/real-server/real-server.ts'
import { lostSince, snapshot } from '../../../test/support/real-server/snapshot.ts'
import { waitFor } from '../../../test/support/wait-for.ts'
import { RemoteFolderBrowser } from './remote-fs.ts'

let server: RealServer
beforeAll(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  if (canServe('bash')) server = await RealServer.start()
})
afterAll(() => server?.stop())

async function scene(kind: AccountKind, { skip, onTestFinished }: TestContext) {
  skip(!canServe(kind), 'its shell is not installed')
  const stage = DeployStage.at(await server.account(kind))
  onTestFinished(() => stage.close())
  const session = stage.transport.openMainSession(stage.run, stage.server)
  const { home, line } = stage.host
  /** The connection is lost in the middle of a command. */
  async function cutDuring(command: string): Promise<void> {
    const cut = session.sshExec(command, { onLine: (text) => text === 'begun' && line.cut() })
    expect(await cut).toMatchObject({ ok: false, isRunning: true })
  }
  return {
    ...{ stage, session, home, cutDuring },
    /** Many systems empty their temporary folder when they start. */
    async restartDuring(command: string) {
      const { output: store } = await session.sshExec('echo "$pl_dir"')
      await cutDuring(command)
      rmSync(store, { recursive: true })
    },
    async end() {
      await session.close()
      await stage.allClosed()
    },
  }
}

const kinds = ['bash', 'rhel', 'latin', 'zsh', 'dash', 'ash'] as const

test.concurrent.for(kinds)('%s: a run goes on in a fresh login as if nothing had happened', async (kind, context) => {
  const { stage, session, home, cutDuring, end } = await scene(kind, context)
  const before = snapshot(home)
  for (const line of [
    ...['APP=shop', 'export REGION="north 中"', "alias where='echo here'", 'greet() { echo "hello $1"; }', 'umask 027'],
    ...['mkdir -p "新 目录" && cd "新 目录"', 'cp ../backups/mysql.dump copy', 'cp copy ../shop/', 'cd ..'],
  ]) {
    expect({ line, ...(await session.sshExec(line)) }).toMatchObject({ line, ok: true, output: '' })
  }
  const likePrompt = '(exit 4); echo "$(printf "root@web:~# "; sleep 1)"'
  expect(await session.sshExec(likePrompt)).toMatchObject({ ok: true, output: 'root@web:~#' })
  await cutDuring('echo begun; sleep 20')
  expect(await session.sshExec('where; greet you; echo "$REGION"; umask')).toMatchObject({
    output: expect.stringMatching(/^here\nhello you\nnorth 中\n0?027$/),
  })
  expect(await session.sshExec('rm -rf ./$APP/*', { onLine: () => {} })).toMatchObject({ ok: true })
  expect(lostSince(before, home)).toEqual(['shop/index.html'])

  // busybox would run what it has kept of the line
  const long = await session.sshExec(`: ${'x'.repeat(1100)}; echo whole`)
  expect(long).toMatchObject(kind === 'ash' ? { ok: false, output: '' } : { ok: true, output: 'whole' })
  expect(await session.sshExec('test -f none && sh -c "exit 1" # which test')).toMatchObject({ ok: false })
  expect(await session.sshExec('[ -f none ] && kill $(cat none)')).toMatchObject({ ok: true })
  await end()
  expect(stage.questions()).toEqual([])
  await nothingKept(home)
  if (kind !== 'rhel') return
  const history = join(home, '.bash_history')
  // of all that was typed, only what the user was shown
  expect(await waitFor(() => existsSync(history) && readFileSync(history, 'utf8'), 'the history')).toBe(
    'rm -rf ./$APP/*\n',
  )
})

test.concurrent.for(['bash', 'zsh', 'dash', 'ash'] as const)(
  '%s: after a restart of the server nothing runs in another folder, or with variables that are gone',
  async (kind, context) => {
    const { stage, session, home, restartDuring, end } = await scene(kind, context)
    const before = snapshot(home)
    const exec = (line: string) => session.sshExec(line, { onLine: () => {} })
    for (const line of ['mkdir site/cache && cd site', 'APP=cache', 'touch cache/old']) {
      expect({ line, ...(await exec(line)) }).toMatchObject({ line, ok: true })
    }
    // as on the phone, where nothing can be typed
    stage.answer = () => ({ action: 'retry' })
    await restartDuring('echo begun; sleep 20')
    expect(await exec('rm -rf ./$APP/*')).toMatchObject({ ok: true })
    expect(await exec('pwd; ls cache')).toMatchObject({ output: join(home, 'site') })
    expect(stage.questions()).toEqual(['新会话和原来的不完全一样'])
    // nobody has seen how this one was set
    expect(await exec('rm -rf ./$OTHER/*')).toMatchObject({ ok: false })

    // its value can't be had again, and going on without it is no answer
    await exec('PART=$(date +%N)')
    await restartDuring('echo begun; sleep 20')
    stage.answer = () => ({ action: stage.questions().length < 4 ? 'retry' : 'abort' })
    expect(await exec('rm -rf ./$PART/*')).toMatchObject({ ok: false, note: '已手动停止' })
    expect([stage.questions().length, lostSince(before, home)]).toEqual([4, []])
    await end()
    await nothingKept(home)
  },
)

test.concurrent.for(['bash', 'zsh', 'ash'] as const)(
  '%s: a service starts as the user and with the settings that were prepared, also after a lost connection',
  async (kind, context) => {
    context.skip(!canMakeUsers, 'needs users of its own')
    const { stage, session, cutDuring, end } = await scene(kind, context)
    const service = await server.account('service')
    context.onTestFinished(() => service.close())
    stage.answer = ({ reply }) => (reply === 'secret' ? { action: 'retry', input: service.password! } : undefined)
    for (const line of [
      `su - ${service.user}`,
      'export MODE=production',
      '. service/venv/bin/activate',
      'cd service',
    ]) {
      expect({ line, ...(await session.sshExec(line)) }).toMatchObject({ line, ok: true })
    }
    const start = async () => {
      const target = read(deployTarget, { id: 't-1', steps: [] })!
      const ready = await session.startService({
        target,
        command: './start.sh',
        folder: '',
        limitMs: 30_000,
        onLine: () => {},
      })
      expect(ready).toMatchObject({ ok: true })
      const started = join(service.home, 'service/started')
      expect(readFileSync(started, 'utf8')).toBe(`${service.user} production worker of the environment\n`)
      rmSync(started)
    }
    await start()
    await cutDuring('echo begun; sleep 20')
    await start()
    expect(await session.sshExec('exit')).toMatchObject({ ok: true })
    expect(await session.sshExec('id -un; echo "$MODE"')).toMatchObject({ output: stage.host.user })
    await end()
    await nothingKept(service.home)
  },
)

test.concurrent.for(['bash', 'ash'] as const)(
  '%s: a service that falls over at once has not started',
  async (kind, context) => {
    const { session, home, end } = await scene(kind, context)
    const launch = (command: string) => {
      const target = read(deployTarget, { id: 't-1', steps: [] })!
      return session.startService({ target, command, folder: '', limitMs: 30_000, onLine: () => {} })
    }
    const start = (service: string) => {
      writeFileSync(join(home, 'start.sh'), `nohup ${service} >/dev/null 2>&1 &\n`)
      return launch('sh start.sh')
    }
    const long = `sh start.sh ${'x'.repeat(1100)}`
    if (kind === 'ash') expect(await launch(long)).toMatchObject({ ok: false, how: expect.stringContaining('太长') })
    // the second is gone before anybody can have seen it
    for (const service of ["sh -c 'sleep 4'", 'no-such-program']) {
      expect(await start(service)).toMatchObject({ ok: false, how: '启动的进程几秒内就退出了' })
    }
    expect(await start("sh -c 'sleep 60'")).toMatchObject({ ok: true, how: expect.stringContaining('在运行') })
    // of what another user starts nothing can be seen
    expect(await start('true & sudo -n -u nobody sleep 60')).toMatchObject({
      ok: true,
      how: expect.stringContaining('无探测手段'),
    })
    // left to a service that keeps its login, the state goes all the same
    await session.sshExec('sleep 20', { limitMs: 300 })
    await end()
    await nothingKept(home)
  },
)

test('a run goes on in a fresh login under the eyes of others', async (context) => {
  const { stage, session, cutDuring, end } = await scene('bash', context)
  const colleague = DeployStage.at(stage.host)
  context.onTestFinished(() => colleague.close())
  const other = colleague.transport.openMainSession(colleague.run, colleague.server)
  expect(await session.othersIn('site')).toEqual([])
  await session.sshExec('cd shop')
  await cutDuring('echo begun; sleep 3')
  await session.sshExec('pwd')
  expect(await other.othersIn('~/site')).toMatchObject([{ user: stage.host.user }])
  // both have lost theirs, and the other one is the first to be there again, beside what the first has left
  colleague.answer = () => ({ action: 'retry' })
  await cutDuring('echo begun; sleep 3')
  await other.othersIn('~/site')
  await session.sshExec('pwd')
  expect(stage.questions()).toEqual(['新会话和原来的不完全一样'])
  await other.close()
  await end()
})

test('a run that is given up after a lost connection leaves nothing behind', async (context) => {
  const { stage, session, home, cutDuring, end } = await scene('bash', context)
  await session.sshExec('export TOKEN=secret')
  await cutDuring('echo begun; sleep 3; export TOKEN=other')
  expect(await session.sshExec('touch x')).toMatchObject({ ok: false })
  expect(stage.questions()).toEqual(['新会话和原来的不完全一样'])
  await end()
  await nothingKept(home)
})

test('a shell of another kind is named at once', async (context) => {
  const { stage, session, end } = await scene('fish', context)
  expect(await session.sshExec('touch x')).toMatchObject({ ok: false })
  expect(stage.events).toMatchObject([{ detail: expect.stringContaining('shell 不是 bash、zsh、sh 一类') }])
  await end()
})

test('folders that are links, and Chinese names, also where the locale has none', async (context) => {
  const { stage, home, end } = await scene('latin', context)
  const browser = new RemoteFolderBrowser(stage.ssh, () => {})
  expect(await browser.sshMkdirRemote(stage.server, '~', '网站 目录')).toEqual({ ok: true })
  const { entries } = await browser.sshListRemoteDir(stage.server)
  for (const name of ['current', '网站 目录']) expect(entries).toContainEqual({ name, dir: true })
  browser.dispose()

  const local = mkdtempSync(join(tmpdir(), 'build-'))
  writeFileSync(join(local, '说明.txt'), 'new')
  const copyTo = async (remotePath: string) => {
    const copy = { localPath: local, remotePath, isFolder: true }
    return await stage.transport.runScp(stage.run, stage.server, copy, () => {})
  }
  for (const folder of ['~/current', '~/网站 目录']) {
    expect(await copyTo(folder)).toEqual({ ok: true })
    const check = await stage.transport.verifyDirUpload(stage.run, stage.server, local, folder)
    expect(check).toMatchObject({ ok: true, how: expect.stringContaining('已上传并核对') })
  }
  expect(readFileSync(join(home, 'releases/20260102-0900/说明.txt'), 'utf8')).toBe('new')
  symlinkSync('/none', join(local, 'lost link'))
  expect(await copyTo('~/current')).toMatchObject({ error: expect.stringMatching(/lost link.*No such file/) })
  if (canMakeUsers)
    expect(await copyTo('/etc')).toMatchObject({ error: expect.stringMatching(/说明.txt.*Permission denied/) })
  await end()
})

/** What shells hold may be secret. */
async function nothingKept(home: string): Promise<void> {
  const { uid } = statSync(home)
  const { temporary } = server
  const ownerOf = (name: string) => lstatSync(join(temporary, name), { throwIfNoEntry: false })?.uid
  const kept = () => readdirSync(temporary).filter((name) => ownerOf(name) === uid)
  await waitFor(
    () => kept().length === 0,
    () => `the end of ${kept()}`,
  )
}
