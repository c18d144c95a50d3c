import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { deployTarget, read } from '@kelvaron/shared'
import { beforeAll, expect, type TestContext, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import { waitFor } from '../../../test/support/wait-for.ts'

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
})

async function scene({ onTestFinished }: TestContext) {
  const stage = await DeployStage.open()
  onTestFinished(() => stage.close())
  const lines: string[] = []
  async function start(command: string, health: string) {
    const steps = health ? [{ id: 'h', kind: 'health', commands: [health] }] : []
    const session = stage.transport.openMainSession()
    const ready = await session.startService({
      target: read(deployTarget, { id: 't-1', steps })!,
      command,
      folder: stage.host.home,
      limitMs: 250_000,
      onLine: (line) => lines.push(line),
    })
    await session.close()
    return ready
  }
  return { stage, start, lines }
}

test.concurrent('a service in the foreground is ready when it says so, and survives the login that started it', async (context) => {
  const { stage, start } = await scene(context)
  const { home } = stage.host
  const service = 'sleep 1; echo \'{"status":"UP"}\' > health; while :; do date; date +%N > beat; sleep 0.1; done'
  writeFileSync(join(home, 'start.sh'), `#!/bin/bash\n${service}\n`)
  chmodSync(join(home, 'start.sh'), 0o755)
  expect(await start('./start.sh', `cat ${home}/health`)).toMatchObject({ ok: true })
  await stage.allClosed()
  const beat = readFileSync(join(home, 'beat'), 'utf8')
  await waitFor(() => readFileSync(join(home, 'beat'), 'utf8') !== beat, 'a sign of life')
})

test.concurrent('a start that fails is no success, also where nothing can be asked', async (context) => {
  const { stage, start } = await scene(context)
  expect(await start('sh ./none.sh', '')).toMatchObject({ ok: false, how: expect.stringContaining('启动命令失败') })
  expect(await start('echo started', '')).toMatchObject({ ok: true })
  expect(await start('rm old.log; nohup sleep 60 >own.log 2>&1 &', '')).toMatchObject({ ok: true })
  expect(await start('cat old.conf; echo started', '')).toMatchObject({ ok: false, how: '启动命令失败（它报了错）' })
  // its folder is no container, whose programs nobody could see from here
  const { ok, output } = await start('mkdir docker; cd docker && nohup no-such-program > own.log 2>&1 &', '')
  expect({ ok, output }).toEqual({ ok: false, output: expect.stringContaining('no-such-program') })
  await stage.allClosed()
})

test.concurrent('a script may end with the log of its service, or wait there for a word', async (context) => {
  const { stage, start } = await scene(context)
  const { home } = stage.host
  // at a first publish there is no log yet
  const shows = '(sleep 1; exec nohup sleep 90 >own.log 2>&1) &\ntail -f own.log\n'
  const waits =
    "touch a.log\n(sleep 13; echo up; sleep 90) >a.log 2>&1 &\ntail -f a.log | sed '/up/ q'\ncp a.log seen\n"
  writeFileSync(join(home, 'shows.sh'), shows)
  writeFileSync(join(home, 'waits.sh'), waits)
  const starts = await Promise.all(['sh shows.sh', 'sh waits.sh'].map((command) => start(command, '')))
  expect(starts.map(({ ok }) => ok)).toEqual([true, true])
  expect(readFileSync(join(home, 'seen'), 'utf8')).toBe('up\n')
  await stage.allClosed()
})

test.concurrent('what a service prints is kept where it was started', async (context) => {
  const { stage, start } = await scene(context)
  const { home } = stage.host
  expect(await start('mkdir app', '')).toMatchObject({ ok: true })
  expect(await start('cd app && seq 7 7', '')).toMatchObject({ ok: true })
  expect(readFileSync(join(home, 'app/nohup.out'), 'utf8').trim()).toBe('7')
  await stage.allClosed()
})

test.concurrent('an old service that still answers makes no success of a start that has failed', async (context) => {
  const { stage, start } = await scene(context)
  const up = `echo '{"status":"UP"}'`
  const falls = '(sleep 0.1; echo port taken) > own.log 2>&1 &'
  const isReady = { 'sh ./none.sh': false, 'echo restarted': true, [falls]: false, 'sleep 60 &': true }
  const starts = await Promise.all(Object.keys(isReady).map((command) => start(command, up)))
  expect(starts.map(({ ok }) => ok)).toEqual(Object.values(isReady))
  for (const { ok, how } of starts) if (!ok) expect(how).toContain('原来的服务')
  expect(starts[2]?.output).toMatch(/port taken$/)
  await stage.allClosed()
})

test.concurrent('a service that falls over is not waited for, and its own log says why', async (context) => {
  const { stage, start, lines } = await scene(context)
  const { home } = stage.host
  writeFileSync(join(home, 'health'), 'status: UP\n')
  writeFileSync(join(home, 'start.sh'), 'rm health; (sleep 8; echo no database >&2) > "the log" 2>&1 &\n')
  const { ok, how, output } = await start('sh start.sh;', 'cat health 2>/dev/null')
  expect({ ok, how }).toEqual({ ok: false, how: '启动的进程已经退出，服务没有响应' })
  // the answer of the old service doesn't read as one of the new
  expect(lines.filter((line) => line.includes('探测'))).toEqual(['启动前探测：status: UP', '就绪探测：（无输出）'])
  expect(output).toMatch(/no database$/)
  const atOnce = await start('nohup no-such-program > own.log 2>&1 &', 'cat health 2>/dev/null')
  expect(atOnce).toMatchObject({ ok: false, how, output: expect.stringContaining('no-such-program') })
  await stage.allClosed()
})

test.concurrent('a start command gets the password that it asks for, and no question is left behind', async (context) => {
  const { stage, start } = await scene(context)
  stage.answer = ({ reply }) => (reply === 'secret' ? { action: 'retry', input: 'hunter2' } : undefined)
  const ask = 'printf "[sudo] password for deploy: "; read -rs word; echo; printf %s "$word" | wc -c | grep -qx 7'
  expect(await start(ask, '')).toMatchObject({ ok: true })
  // this one only looks as if it asked
  expect(await start('printf "Port: "; sleep 7; echo ok > up; sleep 50', 'cat up')).toMatchObject({ ok: true })
  await stage.allClosed()
  const qids = (wanted: string) =>
    stage.events.flatMap((event) => (event.type === wanted && 'qid' in event ? event.qid : []))
  expect(qids('withdrawn')).toEqual(qids('question'))
  expect(JSON.stringify(stage.events)).not.toContain('hunter2')
})

test.concurrent('a line that breaks before the start is soon there again, and nobody is asked', async (context) => {
  const { stage, start } = await scene(context)
  const starting = start(`echo '{"status":"UP"}' > up`, 'cat up')
  await waitFor(() => stage.host.logins === 2, 'the login of the probe')
  stage.host.drop()
  expect(await starting).toMatchObject({ ok: true })
  expect(stage.questions()).toEqual([])
  await stage.allClosed()
})

test('who waits on for a start that takes long is not asked again at once', async (context) => {
  const { stage, start } = await scene(context)
  const { home } = stage.host
  stage.answer = () => ({ action: 'retry' })
  writeFileSync(join(home, 'health'), '{"status":"UP"}')
  const now = performance.now.bind(performance)
  const build = `touch begun; until [ -e built ]; do sleep 0.1; done`
  const starting = start(build, 'cat health')
  await waitFor(() => existsSync(join(home, 'begun')), 'the build')
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + 100_000)
  context.onTestFinished(() => clock.mockRestore())
  await waitFor(() => stage.questions().length > 0, 'the question')
  await pause(1000)
  expect(stage.questions()).toEqual([expect.stringContaining('命令仍在执行')])
  writeFileSync(join(home, 'built'), '')
  expect(await starting).toMatchObject({ ok: true })
  await stage.allClosed()
})

test('whether a service comes that others keep is asked after a while, until it answers', async (context) => {
  const { stage, start, lines } = await scene(context)
  const isUp = () => writeFileSync(join(stage.host.home, 'up'), '{"status":"UP"}')
  isUp()
  stage.answer = () => undefined
  const now = performance.now.bind(performance)
  const starting = start('rm up || pm2 restart app', 'cat up 2>/dev/null')
  await waitFor(() => lines.includes('就绪探测：（无输出）'), 'the first look')
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + 180_000)
  context.onTestFinished(() => clock.mockRestore())
  await waitFor(() => stage.questions().length > 0, 'the question')
  isUp()
  expect(await starting).toMatchObject({ ok: true })
  expect(stage.events.map(({ type }) => type)).toEqual(['question', 'withdrawn'])
  await stage.allClosed()
})

test('a start that waits for a key gets the one that its user types', async (context) => {
  const { stage, start, lines } = await scene(context)
  stage.answer = () => ({ action: 'retry', input: 'x' })
  const now = performance.now.bind(performance)
  const starting = start(`bash -c 'read -n1 -p "Press any key" key; echo; echo got $key'`, '')
  await waitFor(() => lines.includes('Press any key'), 'the start')
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + 100_000)
  context.onTestFinished(() => clock.mockRestore())
  expect(await starting).toMatchObject({ ok: true })
  expect(lines).toContain('got x')
  expect(stage.questions()).toEqual([expect.stringContaining('命令仍在执行')])
  await stage.allClosed()
})

test.concurrent('a stop ends the wait for a service', async (context) => {
  const { stage, start } = await scene(context)
  const starting = start('sleep 50', 'cat none')
  await waitFor(() => stage.host.typed.includes('cat none'), 'the first probe')
  stage.run.stop()
  expect(await starting).toMatchObject({ ok: false, how: '已手动停止' })
  await stage.allClosed()
})
