import {
  appendFileSync,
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
import { setTimeout as pause } from 'node:timers/promises'
import { deployTarget, read } from '@kelvaron/shared'
import { afterAll, beforeAll, expect, type TestContext, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import type { AccountKind } from '../../../test/support/real-server/accounts.ts'
import { canMakeUsers, canServe, canSudo, RealServer } from '../../../test/support/real-server/real-server.ts'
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
  const session = stage.transport.openMainSession()
  const { home, line } = stage.host
  const work = join(home, 'work')
  // it outlives its terminal, however long the server takes to miss that
  writeFileSync(work, '#!/bin/sh\necho begun\nwhile [ -t 0 ]; do sleep 0.2; done\n', { mode: 0o755 })
  /** The connection is lost in the middle of a command: a plain program, unless told otherwise. Only bash sees it to its end. */
  async function cutDuring(command = work): Promise<void> {
    const result = await session.sshExec(command, { onLine: (text) => text === 'begun' && line.cut() })
    expect(result.isRunning).toBe(!result.ok)
  }
  return {
    ...{ stage, session, home, cutDuring },
    /** Many systems empty their temporary folder when they start. */
    async restart(keepsFiles: boolean) {
      const { output: store } = await session.sshExec('echo "$pl_dir"')
      await cutDuring()
      if (keepsFiles) writeFileSync(join(store, 'boot'), 'an earlier one\n')
      else rmSync(store, { recursive: true })
    },
    /** No login can stand where the lost one stood: nothing runs any more, and nobody is asked. */
    async endsAt(command: string, reason: string) {
      const before = snapshot(home)
      expect(await session.sshExec(command, { onLine: () => {} })).toMatchObject({ ok: false })
      expect([stage.run.signal.reason, stage.questions()]).toEqual([expect.stringContaining(reason), []])
      expect(lostSince(before, home)).toEqual([])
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
    // of a fresh login's own variables, some can't be set again, and ours begin with `pl_`
    ...['readonly APP=shop', 'export place="north 中"', "alias where='echo here'", 'umask 027'],
    // the others can't say which functions they have
    ...(kind === 'dash' || kind === 'ash'
      ? []
      : ['greet() { echo "hello $1"; }', 'alias where="greet you; echo here"']),
    ...['mkdir -p "新 目录" && cd "新 目录"', 'cp ../backups/mysql.dump copy', 'cp copy ../shop/', 'cd ..'],
  ]) {
    expect({ line, ...(await session.sshExec(line)) }).toMatchObject({ line, ok: true, output: '' })
  }
  // its prompt is longer than a line of the terminal
  const far = (kind === 'latin' ? 'a' : '网').repeat(80)
  await session.sshExec(`mkdir ${far} && cd ${far}`)
  expect(session.folder).toBe(join(home, far))
  await session.sshExec('cd ..')
  const likePrompt = '(exit 4); echo "$(printf "root@web:~# "; sleep 1)"'
  expect(await session.sshExec(likePrompt)).toMatchObject({ ok: true, output: 'root@web:~#' })
  await cutDuring()
  expect(await session.sshExec('where; echo "$place"; umask')).toMatchObject({
    output: expect.stringMatching(/^(?:hello you\n)?here\nnorth 中\n0?027$/),
  })
  expect(await session.sshExec('rm -rf ./$APP/*', { onLine: () => {} })).toMatchObject({ ok: true })
  expect(lostSince(before, home)).toEqual(['shop/index.html'])

  // busybox would run what it has kept of the line
  const long = await session.sshExec(`: ${'x'.repeat(1100)}; echo whole`)
  expect(long).toMatchObject(kind === 'ash' ? { ok: false, output: '' } : { ok: true, output: 'whole' })
  expect(await session.sshExec('test -f none && sh -c "exit 1" # which test')).toMatchObject({ ok: false })
  expect(await session.sshExec('[ -f none ] && kill $(cat none)')).toMatchObject({ ok: true })
  expect(await session.sshExec('kill -9 $(pgrep -f "[n]o-such-program")')).toMatchObject({ ok: true })
  await end()
  expect(stage.questions()).toEqual([])
  await nothingKept(home)
  if (kind !== 'rhel') return
  const file = join(home, '.bash_history')
  // each of both logins writes what it has seen
  const history = await waitFor(() => {
    const text = existsSync(file) ? readFileSync(file, 'utf8') : ''
    return text.includes('rm -rf') && text
  }, 'the history')
  // of all that was typed, only what the user was shown
  expect(history).toBe(`${join(home, 'work')}\nrm -rf ./$APP/*\n`)
})

test.concurrent.for([
  ['bash', false],
  ['zsh', true],
  ['dash', true],
  ['ash', false],
] as const)(
  '%s: a run ends with a restart of the server, before anything hits another folder, files are kept: %s',
  async ([kind, keepsFiles], context) => {
    const { session, home, restart, endsAt, end } = await scene(kind, context)
    for (const line of ['cd site', 'APP=uploads']) await session.sshExec(line, { onLine: () => {} })
    await restart(keepsFiles)
    await endsAt('rm -rf ./$APP/*', '服务器没有留下原来会话的状态')
    await end()
    await nothingKept(home)
  },
)

test.concurrent.for(['bash', 'dash'] as const)(
  '%s: nobody is asked about a lost command when no login can go on behind it',
  async (kind, context) => {
    const { stage, session, end } = await scene(kind, context)
    const { output: store } = await session.sshExec('echo "$pl_dir"')
    const onLine = (text: string) => {
      if (text !== 'begun') return
      rmSync(store, { recursive: true })
      stage.host.line.cut()
    }
    expect(await session.sshExec('~/work', { onLine })).toMatchObject({ ok: false })
    expect(stage.run.signal.reason).toContain('服务器没有留下原来会话的状态')
    expect(stage.questions()).toEqual([])
    await end()
  },
)

test.concurrent.for([
  ['zsh', 'APP=uploads; ~/work', '当时在执行「APP=uploads; ~/work」'],
  ['dash', 'go() { cd site; }', '「go() { cd site; }」定义的函数'],
] as const)(
  '%s: a run ends where a lost connection leaves open what a line has changed: %s',
  async ([kind, line, reason], context) => {
    const { session, home, cutDuring, endsAt, end } = await scene(kind, context)
    if (line.includes('work')) await cutDuring(line)
    else {
      await session.sshExec(line, { onLine: () => {} })
      await cutDuring()
    }
    await endsAt('rm -rf ./$APP/*', reason)
    await end()
    await nothingKept(home)
  },
)

test.concurrent.for(
  (['bash', 'zsh', 'dash', 'ash'] as const).flatMap((kind) => [20, 90, 160].map((ms) => [kind, ms] as const)),
)(
  '%s: no command runs twice, elsewhere, or without what was prepared, cut after %i ms',
  async ([kind, ms], context) => {
    const { stage, session, home, end } = await scene(kind, context)
    const steps = [
      'cd site',
      'NAME=a',
      'echo "$NAME $(basename "$PWD")" >> ../log',
      'cd ..',
      'mv log log2 && mv log2 log',
    ]
    const expected = ['', '', 'a site\n', 'a site\n', 'a site\n']
    const cutAt = Math.floor(Math.random() * steps.length)
    await session.open()
    for (const [place, command] of steps.entries()) {
      if (place === cutAt) setTimeout(() => stage.host.line.cut(), ms)
      const { ok } = await session.sshExec(command, { onLine: () => {} })
      const log = ['log', 'log2'].map((name) => join(home, name)).find(existsSync)
      const found = log ? readFileSync(log, 'utf8') : ''
      // where the server can't tell, the user is asked before anything else runs
      expect({ cutAt, command, found }).toEqual({ cutAt, command, found: ok ? expected[place] : expect.any(String) })
      if (ok) continue
      // a quick command has ended before the cut, which then hits the next one
      expect(place).toBeGreaterThanOrEqual(cutAt)
      expect(found).toMatch(/^(?:a site\n)?$/)
      break
    }
    await end()
  },
)

test.concurrent('bash: a command goes on without its connection, and the run behind it', async (context) => {
  const { stage, session, home, cutDuring, end } = await scene('bash', context)
  await cutDuring('cd site && ~/work && APP=uploads')
  expect(await session.sshExec('echo "$PWD/$APP"')).toMatchObject({ output: join(home, 'site/uploads') })
  // an error in the middle of it would show only in its output
  const open = session.sshExec('cd ..; ~/work; rm none; cd shop', {
    onLine: (text) => text === 'begun' && stage.host.line.cut(),
  })
  expect(await open).toMatchObject({ ok: false, isRunning: false, note: expect.stringContaining('已经执行完') })
  expect(await session.sshExec('pwd')).toMatchObject({ output: join(home, 'shop') })
  expect(stage.questions()).toEqual([])
  await end()
})

test.concurrent.for([
  ['idle', 'TMOUT=1'],
  ['after a failure', 'set -e; ls none'],
])('nothing goes on outside when an inner shell has ended by itself: %s', async ([, last], context) => {
  const { session, endsAt, end } = await scene('bash', context)
  for (const line of ['bash', 'cd site']) await session.sshExec(line)
  const { output: shell } = await session.sshExec('echo $$')
  await session.sshExec(last)
  await waitFor(() => !existsSync(`/proc/${shell}`), 'the end of the inner shell')
  // nobody is idle for less
  await pause(1100)
  await endsAt('rm -rf ./*', '自己退出了')
  await end()
})

test.concurrent.for(['bash', 'zsh', 'dash'] as const)(
  '%s: a failure that ends the login is called one, and the run can go on',
  async (kind, context) => {
    const { stage, session, home, end } = await scene(kind, context)
    for (const line of ['cd site', 'set -e']) await session.sshExec(line, { onLine: () => {} })
    const failed = await session.sshExec('ls none', { onLine: () => {} })
    expect(failed).toMatchObject({ ok: false, note: expect.stringMatching(/命令失败，退出码 2.*set -e/) })
    expect(await session.sshExec('pwd')).toMatchObject({ ok: true, output: join(home, 'site') })
    expect(stage.questions()).toEqual([])
    await end()
  },
)

test.concurrent.for(['bash', 'zsh', 'dash'] as const)(
  '%s: a shell that shows each command is followed by one that does so too',
  async (kind, context) => {
    const { stage, session, cutDuring, end } = await scene(kind, context)
    await session.sshExec('set -x')
    await cutDuring()
    expect(await session.sshExec('echo on')).toMatchObject({
      ok: true,
      output: expect.stringMatching(/^\+.* echo on/m),
    })
    expect(stage.questions()).toEqual([])
    await end()
  },
)

test.concurrent('zsh: a prompt with a clock is no sign that a command has ended', async (context) => {
  const { session, home, end } = await scene('zsh', context)
  appendFileSync(join(home, '.zshrc'), 'TMOUT=1; TRAPALRM() { zle reset-prompt }\n')
  const serial = async () => Number((await session.sshExec('sed -n "s/^pl_at=//; s/ .*//; 1p" "$pl_dir/$$"')).output)
  const before = await serial()
  await pause(3000)
  // one of its own, and one that looks whether the line still lives
  expect(await serial()).toBe(before + 2)
  await end()
})

test.concurrent('a command that a lost connection has cut off can be repeated, whatever it changes', async (context) => {
  const { session, home, cutDuring, end } = await scene('zsh', context)
  await cutDuring('cd site && ~/work')
  await session.interrupt()
  expect(await session.sshExec('cd site && pwd', { onLine: () => {} })).toMatchObject({ output: join(home, 'site') })
  await end()
})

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
        limitMs: 250_000,
        onLine: () => {},
      })
      expect(ready).toMatchObject({ ok: true })
      const started = join(service.home, 'service/started')
      expect(readFileSync(started, 'utf8')).toBe(`${service.user} production worker of the environment\n`)
      rmSync(started)
    }
    await start()
    await cutDuring()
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
      return session.startService({ target, command, folder: '', limitMs: 250_000, onLine: () => {} })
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
    expect(await start('true & sudo -n -u nobody sleep 60')).toMatchObject({ ok: true, isUnseen: true })
    // left to a service that keeps its login, the state goes all the same
    await session.sshExec('sleep 20', { limitMs: 300 })
    await end()
    await nothingKept(home)
  },
)

test.concurrent.for(kinds)('%s: what was left running survives the login', async (kind, context) => {
  const { session, home, end } = await scene(kind, context)
  await session.sshExec('sleep 60 &')
  await session.sshExec('echo $! >id')
  await end()
  await pause(500)
  expect(existsSync(`/proc/${readFileSync(join(home, 'id'), 'utf8').trim()}/exe`)).toBe(true)
})

test.concurrent.for(['bash', 'zsh', 'ash'] as const)('%s: nobody has to leave a pager', async (kind, context) => {
  const { session, end } = await scene(kind, context)
  context.skip((await session.sshExec('command -v less')).output === '', 'there is none')
  // `sudo systemctl status` opens its own, where all variables are gone
  for (const command of ['seq 100 | $PAGER', `env -i TERM=xterm PATH="$PATH" sh -c 'seq 100 | LESS=FRSXMK less'`]) {
    expect(await session.sshExec(command, { limitMs: 20_000 })).toMatchObject({ output: expect.stringMatching(/100$/) })
  }
  await end()
})

test.concurrent('a run goes on in a fresh login under the eyes of others', async (context) => {
  const { stage, session, endsAt, end } = await scene('bash', context)
  const colleague = DeployStage.at(stage.host)
  context.onTestFinished(() => colleague.close())
  const other = colleague.transport.openMainSession()
  expect(await session.othersIn('new/site', true)).toEqual([])
  // between two commands, and for everybody else they are over then
  const loseBoth = async () => {
    const shells = [await session.sshExec('echo $$'), await other.sshExec('echo $$')]
    stage.host.line.cut()
    await waitFor(() => shells.every(({ output }) => !existsSync(`/proc/${output}`)), 'the end of their shells')
  }
  await session.sshExec('cd shop')
  await loseBoth()
  expect(await session.sshExec('pwd')).toMatchObject({ output: join(stage.host.home, 'shop') })
  expect(await other.othersIn('~/new/site', true)).toMatchObject([{ user: stage.host.user }])
  // both have lost theirs, and the other one is the first to be there again, beside what the first has left
  await loseBoth()
  await other.othersIn('~/new/site', true)
  await endsAt('pwd', '也在往 new/site 发布')
  await other.close()
  await end()
})

test.concurrent('a command that a restart of the server has ended is neither asked about nor said to go on', async (context) => {
  const { stage, session, home, cutDuring } = await scene('bash', context)
  await session.open()
  // the next login reads another name of the machine
  appendFileSync(join(home, '.bashrc'), 'cat() { echo another; }\n')
  await cutDuring()
  expect([stage.run.signal.reason, stage.questions()]).toEqual([expect.stringContaining('它重启过'), []])
  expect(await session.close()).toBe(undefined)
  await stage.allClosed()
})

test.concurrent('nothing is sent to another machine that answers at the address of the server', async (context) => {
  const { stage, session, home, end } = await scene('bash', context)
  await session.open()
  appendFileSync(join(home, '.bashrc'), 'cat() { echo another; }\n')
  const copy = { localPath: join(home, 'backups/mysql.dump'), remotePath: '~/site/index.html', isFolder: false }
  expect(await stage.transport.runScp(copy, () => {})).toMatchObject({ ok: false })
  expect(stage.run.signal.reason).toContain('现在是另一台机器')
  expect(readFileSync(join(home, 'site/index.html'), 'utf8')).toBe('site, live\n')
  await end()
})

test.concurrent.for([
  ['bash', 'bash', 'nothing'],
  ['zsh', 'bash', 'nothing'],
  ['dash', 'cd site', 'nothing'],
  ['ash', 'cd site', 'nothing'],
  ['bash', 'sudo', 'nothing'],
  ['bash', 'su', 'what may have run on'],
] as const)(
  '%s, after %s: of a stopped line %s is left, though its program takes the key and ends by itself',
  async ([kind, before, left], context) => {
    const { stage, session } = await scene(kind, context)
    const service = await server.account('service')
    context.onTestFinished(() => service.close())
    context.skip(before === 'sudo' && !canSudo, 'needs sudo')
    if (before === 'sudo') server.allowSudo(stage.host)
    const { password } = before === 'su' ? service : stage.host
    stage.answer = ({ reply }) => (reply === 'secret' ? { action: 'retry', input: password! } : undefined)
    await session.sshExec(before === 'su' ? `su - ${service.user}` : before)
    const late = join(server.temporary, `${stage.host.user}-late`)
    const program = `sh -c 'trap "exit 0" INT TERM; echo begun; sleep 60 & wait'`
    const line = `${before === 'sudo' ? 'sudo ' : ''}${program}; touch ${late}`
    await session.sshExec(line, { onLine: (text) => text === 'begun' && stage.run.stop() })
    expect(await session.close()).toBe(left === 'nothing' ? undefined : line)
    expect(existsSync(late)).toBe(left !== 'nothing')
    await stage.allClosed()
  },
)

test.concurrent.for(['in a container', 'that shows a log', 'that is over before the next login'] as const)(
  'a stop knows what becomes of a line %s',
  async (which, context) => {
    const { stage, session, home } = await scene('bash', context)
    const late = join(server.temporary, `${stage.host.user}-late`)
    if (which === 'in a container') {
      context.skip(!canSudo, 'needs sudo')
      server.allowSudo(stage.host)
      stage.answer = () => ({ action: 'retry', input: stage.host.password! })
      // outside, no process has such a number
      const inside = "sh -c 'echo 32000 >/proc/sys/kernel/ns_last_pid; bash; :'"
      await session.sshExec(`sudo unshare -p -f --mount-proc ${inside}`)
      context.skip((await session.sshExec('id -u')).output !== '0', 'needs namespaces')
    } else await session.open()
    const isOver = which === 'that is over before the next login'
    if (isOver) appendFileSync(join(home, '.bash_profile'), `until [ -e ${late} ]; do sleep 0.1; done; sleep 1\n`)
    const line =
      which === 'that shows a log'
        ? 'tail -f backups/mysql.dump'
        : `sh -c 'echo begun; sleep ${isOver ? 0.3 : 60}'; touch ${late}`
    await session.sshExec(line, {
      kind: line.startsWith('tail') ? 'restart' : 'custom',
      onLine: () => stage.run.stop(),
    })
    // a busy machine may not see in time that a container's line has ended, and says so
    const known = isOver ? [line] : which === 'in a container' ? [undefined, line] : [undefined]
    expect(known).toContain(await session.close())
    expect(existsSync(late)).toBe(isOver)
    await stage.allClosed()
  },
)

test.concurrent.for([
  ['docker exec app ./build', 'docker exec app ./build'],
  ['docker exec -it app ./build', undefined],
] as const)(
  'a stop knows that a container gets the key only through a terminal: %s',
  async ([line, named], context) => {
    const { stage, session } = await scene('bash', context)
    // as the client does
    await session.sshExec('docker() { echo begun; sleep 60; }')
    await session.sshExec(line, { onLine: () => stage.run.stop() })
    expect(await session.close()).toBe(named)
    await stage.allClosed()
  },
)

test.concurrent('a stop ends one command at once, also where nobody can log in a second time', async (context) => {
  const { stage, session, home } = await scene('bash', context)
  await session.open()
  appendFileSync(join(home, '.bash_profile'), 'sleep 60\n')
  const build = '#!/bin/sh\ntrap "touch ended; exit 3" INT TERM; echo begun; sleep 60 & wait'
  writeFileSync(join(home, 'site/build'), build, { mode: 0o755 })
  await session.sshExec('PATH=~/site:$PATH')
  await session.sshExec('cd site && build 2>&1', { onLine: () => stage.run.stop() })
  const stoppedAt = performance.now()
  const close = session.close()
  await waitFor(() => existsSync(join(home, 'site/ended')), 'the end of the command')
  expect(performance.now() - stoppedAt).toBeLessThan(20_000)
  expect(await close).toBe(undefined)
  await stage.allClosed()
})

test.concurrent.for(['bash deploy', 'cd . && nice ./deploy'])(
  'a stopped script does not go on behind a program that takes the key and ends by itself: %s',
  async (command, context) => {
    const { stage, session, home } = await scene('bash', context)
    const program = `sh -c 'trap "exit 0" INT TERM; echo begun; sleep 60 & wait'`
    writeFileSync(join(home, 'deploy'), `#!/bin/bash\n${program}\nrm -rf site`, { mode: 0o755 })
    await session.sshExec(command, { onLine: () => stage.run.stop() })
    expect(await session.close()).toBe(undefined)
    expect(existsSync(join(home, 'site/index.html'))).toBe(true)
    await stage.allClosed()
  },
)

test.concurrent('a shell of another kind is named at once', async (context) => {
  const { stage, session, end } = await scene('fish', context)
  expect(await session.sshExec('touch x')).toMatchObject({ ok: false })
  expect(stage.asked()).toMatchObject([{ detail: expect.stringContaining('shell 不是 bash、zsh、sh 一类') }])
  await end()
})

test.concurrent('folders that are links, and Chinese names, also where the locale has none', async (context) => {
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
    return await stage.transport.runScp(copy, () => {})
  }
  for (const folder of ['~/current', '~/网站 目录']) {
    expect(await copyTo(folder)).toEqual({ ok: true })
    const check = await stage.transport.verifyDirUpload(local, folder)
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
