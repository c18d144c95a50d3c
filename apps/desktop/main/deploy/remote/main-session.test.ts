import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { deployTarget, read } from '@kelvaron/shared'
import { beforeAll, expect, type TestContext, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import { waitFor } from '../../../test/support/wait-for.ts'

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
})

async function scene({ onTestFinished }: TestContext): Promise<DeployStage> {
  const rc = `export PROMPT_COMMAND='PS1="[\\u@\\h \\W]# "'`
  const stage = await DeployStage.open({ rc, banner: '#####\n# hello #\n#####\n' })
  onTestFinished(() => stage.close())
  return stage
}

test.concurrent('commands follow each other in one shell, and tell how they have ended', async (context) => {
  const stage = await scene(context)
  const lines: string[] = []
  const session = stage.transport.openMainSession()
  const exec = (command: string) => session.sshExec(command, { onLine: (line) => lines.push(line) })
  expect(await exec('mkdir -p "my site" && cd "my site"')).toEqual({ ok: true, output: '', isRunning: false })
  expect(await exec('pwd; printf done')).toEqual({
    ok: true,
    output: `${stage.host.home}/my site\ndone`,
    isRunning: false,
  })
  // with another number it would find the same test in another run
  expect(await exec(`pkill -f no-such-program-${process.pid}`)).toMatchObject({ ok: true })
  expect(await exec('test -f app.jar')).toMatchObject({ ok: false })
  expect(await exec("sh -c 'set -e; false; echo never'")).toMatchObject({ ok: false, note: '命令失败，退出码 1' })
  expect(await exec('echo "unzip: cannot find site.zip"; (exit 9)')).toMatchObject({
    ok: false,
    note: '命令失败，退出码 9',
  })
  expect(await exec('ls /none; echo on')).toMatchObject({ ok: false })
  expect(await exec('echo "Permission denied" | wc -l')).toMatchObject({ ok: true, output: '1' })
  expect(await exec('echo one\necho two')).toMatchObject({ ok: false, output: '' })
  expect(await exec('exit')).toMatchObject({ ok: true })
  expect(await exec('echo again')).toMatchObject({ ok: true, output: 'again' })
  await session.close()
  expect(lines).toContain('done')
  expect(lines.join()).not.toMatch(/pl-|PS1/)
  await stage.allClosed()
})

test.concurrent('after a lost connection the next command runs in a fresh login, in the same folder', async (context) => {
  const stage = await scene(context)
  const session = stage.transport.openMainSession()
  await session.sshExec('mkdir app && cd app')
  const cut = session.sshExec('sleep 60')
  await waitFor(() => stage.host.typed.includes('sleep 60'), 'the command')
  stage.host.drop()
  expect(await cut).toMatchObject({ ok: false, isRunning: true })
  expect(await session.sshExec('pwd')).toMatchObject({ ok: true, output: join(stage.host.home, 'app') })
  await session.close()
  await stage.allClosed()
})

test.concurrent('a move that ended just before the connection was lost is not done twice', async (context) => {
  const stage = await scene(context)
  const session = stage.transport.openMainSession()
  await session.sshExec('mkdir -p a/b/c && cd a/b/c')
  const moved = session.sshExec('cd ..', { onLine: () => {} })
  await waitFor(() => stage.host.typed.includes('cd ..'), 'the note of it')
  stage.host.drop()
  await moved
  expect(await session.sshExec('pwd')).toMatchObject({ ok: true, output: join(stage.host.home, 'a/b') })
  expect(stage.questions()).toEqual([])
  await session.close()
  await stage.allClosed()
})

test.concurrent('a fresh login has what was prepared in the lost one, or the run ends', async (context) => {
  const stage = await scene(context)
  stage.isOnWindows = true
  writeFileSync(join(stage.host.home, 'settings'), 'export REGION=north\n')
  const session = stage.transport.openMainSession()
  for (const line of [
    'APP=shop; STAMP=$(date +%N)',
    '. ./settings',
    "alias where='echo here'",
    'echo $STAMP > stamp',
    `mkdir ${'a'.repeat(120)} && cd ${'a'.repeat(120)}`,
  ]) {
    expect(await session.sshExec(line)).toMatchObject({ ok: true })
  }
  expect(session.folder).toBe(join(stage.host.home, 'a'.repeat(120)))
  const cut = session.sshExec('sleep 60')
  await waitFor(() => stage.host.typed.includes('sleep 60'), 'the command')
  stage.host.drop()
  await cut
  expect(await session.sshExec('where; echo $APP $REGION; echo $STAMP | cmp - ../stamp')).toMatchObject({
    ok: true,
    output: 'here\nshop north',
  })
  expect(await session.sshExec('cd ..')).toMatchObject({ ok: true })
  expect(stage.questions()).toEqual([])

  // nobody knows how far this one has got, and the next command may need it
  await session.sshExec('APP=blog; kill -KILL $$; APP=', { onLine: () => {} })
  expect(await session.sshExec('touch $APP')).toMatchObject({ ok: false })
  expect(stage.run.signal.reason).toMatch(/连接断过.*当时在执行「APP=blog; kill/)
  expect(stage.questions()).toEqual([])
  expect(existsSync(join(stage.host.home, 'shop'))).toBe(false)
  await session.close()
  await stage.allClosed()
})

test.concurrent('a command that does not end never gets the keys of the next one', async (context) => {
  const stage = await scene(context)
  const session = stage.transport.openMainSession()
  const busy = await session.sshExec('cat > typed', { limitMs: 1000 })
  expect(busy).toMatchObject({ ok: false, isRunning: true })
  expect(await session.sshExec('echo next')).toMatchObject({ ok: true, output: 'next' })
  expect(readFileSync(join(stage.host.home, 'typed'), 'utf8')).toBe('')

  // a service in the foreground, and where it was started
  const command = 'mkdir app && cd app && date -u "+%FT%TZ Listening on 80" && cat'
  const target = read(deployTarget, { id: 't-1', steps: [] })!
  const start = { target, command, folder: '', limitMs: 250_000, onLine: () => {} }
  expect(await session.startService(start)).toMatchObject({ ok: true })
  expect(await session.sshExec('pwd')).toMatchObject({ ok: true, output: join(stage.host.home, 'app') })
  expect(session.folder).toBe(join(stage.host.home, 'app'))
  expect(stage.questions()).toEqual([])

  await session.sshExec('touch log; tail -f log', { limitMs: 1000 })
  await session.interrupt()
  const logins = stage.host.logins
  expect(await session.sshExec('echo free')).toMatchObject({ ok: true, output: 'free' })
  expect(stage.host.logins).toBe(logins)
  await session.close()
  await stage.allClosed()
})

test.concurrent('a log that never ends is shown for a while, and the run goes on', async (context) => {
  const stage = await scene(context)
  writeFileSync(join(stage.host.home, 'log'), 'up\n')
  const session = stage.transport.openMainSession()
  const lines: string[] = []
  const shown = await session.sshExec('tail -f log | cat', { kind: 'restart', onLine: (line) => lines.push(line) })
  expect(shown).toMatchObject({ ok: true, isRunning: false })
  expect([lines[0], stage.questions()]).toEqual(['up', []])
  const { logins } = stage.host
  expect(await session.sshExec('echo next')).toMatchObject({ ok: true, output: 'next' })
  expect(stage.host.logins).toBe(logins)
  await session.close()
  await stage.allClosed()
})

test.concurrent('what the server asks reaches the user, and the answer the server', async (context) => {
  const stage = await scene(context)
  writeFileSync(join(stage.host.home, 'a'), 'new')
  writeFileSync(join(stage.host.home, 'b'), 'old')
  const session = stage.transport.openMainSession()
  // the only question that is answered without asking
  expect(await session.sshExec('cp -i a b')).toMatchObject({ ok: true })
  expect(readFileSync(join(stage.host.home, 'b'), 'utf8')).toBe('new')
  expect(stage.questions()).toEqual([])

  stage.answer = ({ reply }) => ({ action: 'retry', input: reply === 'secret' ? 's3cret' : 'n' })
  const asking = 'read -s -p "Password: " p; echo; read -p "Go on? [Y/n] " go; echo "$p $go"'
  expect((await session.sshExec(asking)).output).toMatch(/s3cret n$/)
  expect(stage.questions()).toEqual(['服务器上的命令要求输入密码', '服务器上的命令在等待输入'])

  // it only looked like a question
  stage.answer = () => undefined
  expect(await session.sshExec('printf "Overwrite [y/n]: "; sleep 2; echo no')).toMatchObject({ ok: true })
  expect(stage.events.at(-1)).toMatchObject({ type: 'withdrawn' })

  expect(await session.sshExec("echo 'open")).toMatchObject({ ok: false, isRunning: true })
  await session.close()
  await stage.allClosed()
})

test.concurrent('commands behind su or docker exec run inside, also when that login is lost or busy', async (context) => {
  const stage = await scene(context)
  const session = stage.transport.openMainSession()
  await session.sshExec('inside=no')
  expect(await session.sshExec('bash --norc')).toMatchObject({ ok: true, output: '' })
  await session.sshExec('inside=yes; cd /')
  expect(session.folder).toBe('/')
  expect(await session.sshExec('echo $inside')).toMatchObject({ output: 'yes' })
  expect(await session.sshExec('exit')).toMatchObject({ ok: true })
  expect(session.folder).toBe(stage.host.home)
  expect(await session.sshExec('echo $inside')).toMatchObject({ output: 'no' })

  await session.sshExec('sh')
  await session.sshExec('where=inside; cd /tmp')
  await session.sshExec('sleep 60', { limitMs: 500 })
  expect(await session.sshExec('echo $where $PWD')).toMatchObject({ ok: true, output: 'inside /tmp' })
  expect(await session.sshExec('exit')).toMatchObject({ ok: true })
  expect(await session.sshExec('echo $where $inside')).toMatchObject({ output: 'no' })
  expect(stage.questions()).toEqual([])
  await session.close()
  await stage.allClosed()
})

test.concurrent.for([
  ['enter.sh', '没能再次进入「bash enter.sh」里的用户或容器'],
  ['app', '进不了原来的目录'],
] as const)(
  'what is meant for a container or a folder never runs elsewhere when that is gone: %s',
  async ([name, reason], context) => {
    const stage = await scene(context)
    const inHome = (file: string) => join(stage.host.home, file)
    writeFileSync(inHome('enter.sh'), 'exec bash --norc')
    const session = stage.transport.openMainSession()
    for (const line of ['mkdir app', 'bash --norc', 'bash enter.sh', 'cd app']) await session.sshExec(line)
    const cut = session.sshExec('sleep 60')
    await waitFor(() => stage.host.typed.includes('sleep 60'), 'the command')
    renameSync(inHome(name), inHome('away'))
    stage.host.drop()
    await cut
    expect(await session.sshExec('touch there')).toMatchObject({ ok: false })
    expect(stage.run.signal.reason).toContain(reason)
    for (const folder of ['.', 'app', 'away']) expect(existsSync(inHome(`${folder}/there`))).toBe(false)
    await session.close()
    await stage.allClosed()
  },
)

test.concurrent('a login that fails is asked about before anything else happens', async (context) => {
  const stage = await scene(context)
  const session = stage.openTransport(stage.run, { ...stage.server, sshPasswordEnc: 'wrong' }).openMainSession()
  expect(await session.sshExec('touch x')).toMatchObject({ ok: false, note: '已手动停止' })
  expect(stage.asked()).toMatchObject([
    { type: 'question', text: '登录服务器失败', detail: expect.stringContaining('密码可能不对'), canSkip: false },
  ])
  await session.close()
  await stage.allClosed()
})

test.concurrent('a stop ends whatever waits, at once, also on the server', async (context) => {
  const stage = await scene(context)
  const session = stage.transport.openMainSession()
  // the first keys are taken by programs that don't pass them on to the script
  const deaf = "bash -c 'trap exit INT; sleep 60 & wait'"
  writeFileSync(join(stage.host.home, 'update.sh'), `${deaf}; ${deaf}; sleep 60; touch late`)
  const cut = session.sshExec('bash update.sh')
  await waitFor(() => stage.host.typed.includes('update.sh'), 'the command')
  const shell = stage.host.shell!.pid
  stage.run.stop()
  expect(await cut).toMatchObject({ ok: false, note: '已手动停止' })
  expect(await session.sshExec('touch late')).toMatchObject({ ok: false })
  expect(await session.close()).toBe(undefined)
  await stage.allClosed()
  await vi.waitFor(() => expect(() => process.kill(shell, 0)).toThrow())
  expect(existsSync(join(stage.host.home, 'late'))).toBe(false)
})

test.concurrent('a stop after a lost connection names no command that had ended before', async (context) => {
  const stage = await scene(context)
  const session = stage.transport.openMainSession()
  await session.sshExec('mkdir app')
  stage.host.drop()
  await stage.allClosed()
  stage.run.stop()
  expect(await session.close()).toBe(undefined)
})

test.concurrent.for([
  ['ended all the same', 'INT'],
  ['ended in an inner shell too', 'INT'],
  ['named where that fails', 'INT TERM'],
  ["not named where it is none of the user's", 'INT TERM'],
  ['named where the number of its shell may be that of another process by now', 'INT'],
  ['named where its connection was lost before', 'INT'],
])('a command that ignores the keys of a stop is %s', async ([how, signals], context) => {
  const stage = await scene(context)
  const session = stage.transport.openMainSession()
  const { output: start } = await session.sshExec('echo "$pl_dir/$$.start"')
  if (how.includes('another process')) writeFileSync(start, '1')
  if (how.includes('inner')) await session.sshExec('bash')
  const late = join(stage.host.home, 'late')
  const command = `bash -c "trap '' ${signals}; touch begun; sleep 60"; touch ${late}`
  const cut = session.sshExec(command, how.startsWith('named') ? { onLine: () => {} } : {})
  await waitFor(() => existsSync(join(stage.host.home, 'begun')), 'the command')
  if (how.includes('connection')) stage.host.drop()
  stage.run.stop()
  await cut
  expect(await session.close()).toBe(how.startsWith('named') ? command : undefined)
  // what stands behind it in the same line never begins
  expect(existsSync(late)).toBe(false)
})

test('a build that goes on printing is at work, and only a silent one is asked about', async (context) => {
  const stage = await scene(context)
  stage.answer = () => undefined
  const begun = new Set<string>()
  const build = async (work: string) => {
    const session = stage.transport.openMainSession()
    const command = `echo begun; until [ -e built ]; do ${work}; done`
    const built = await session.sshExec(command, { onLine: () => begun.add(work) })
    await session.close()
    return built
  }
  const building = Promise.all([build('sleep 0.3'), build('sleep 0.3; echo module')])
  await waitFor(() => begun.size === 2, 'both builds')
  const now = performance.now.bind(performance)
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + 100_000)
  context.onTestFinished(() => clock.mockRestore())
  await waitFor(() => stage.questions().length > 0, 'the question')
  writeFileSync(join(stage.host.home, 'built'), '')
  expect(await building).toMatchObject([{ ok: true }, { ok: true }])
  expect(stage.asked()).toMatchObject([{ detail: expect.stringMatching(/do sleep 0.3; done/) }])
})
