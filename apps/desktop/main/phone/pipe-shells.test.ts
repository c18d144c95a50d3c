import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PipeShells } from './pipe-shells.ts'

let folder: string
let now: number
let shells: PipeShells
let sessionId: string

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'pipe-shells-')))
  mkdirSync(join(folder, 'sub'))
  now = 1_700_000_000_000
  vi.spyOn(performance, 'now').mockImplementation(() => now++)
  shells = new PipeShells(process.env)
  sessionId = shells.shellSpawn(folder)
})

afterEach(() => {
  vi.restoreAllMocks()
  shells.dispose()
  rmSync(folder, { recursive: true })
})

const run = (command: string, timeout?: number) =>
  shells.shellExec({ sessionId, command, ...(timeout !== undefined && { timeout }) })

test('commands answer with what they printed, and the shell keeps its folder', async () => {
  expect(await run('echo 你好; echo careful >&2; echo 5')).toEqual({ success: true, output: '你好\ncareful\n5' })
  expect((await run('true')).output).toBe('(命令执行完毕，无输出)')
  await run('cd nowhere; cd "./sub" && true')
  expect((await run('pwd')).output).toBe(join(folder, 'sub'))
  expect(shells.shellSessionList()).toEqual([{ id: sessionId, cwd: join(folder, 'sub'), pending: false }])
})

test('a command that has failed says so, and why', async () => {
  const failed = await run('echo first; ls nowhere')
  expect(failed).toMatchObject({ success: false, error: '命令失败（退出码 2）' })
  expect(failed.output).toMatch(/^first\nls: .*nowhere/)
  expect(await run('printf 5; (exit 3)')).toEqual({ success: false, output: '5', error: '命令失败（退出码 3）' })
  expect(await run('printf 5')).toEqual({ success: true, output: '5' })
})

test('a command that reads its input, or breaks off in a quote, leaves the next ones alone', async () => {
  expect((await run('cat; echo "it\'s read"')).output).toBe("it's read")
  expect((await run('echo "half', 5000)).success).toBe(false)
  expect((await run('cat <<END\na\nEND\nx=1')).output).toBe('a')
  expect((await run('echo "$x"')).output).toBe('1')
})

test('what cannot run is refused', async () => {
  const first = run('sleep 0.2')
  expect(await run('echo no')).toMatchObject({ success: false, error: '上一次命令仍在执行中，请等待完成。' })
  await first
  expect((await run(' ')).error).toBe('未提供命令')
  expect((await shells.shellExec({ sessionId: 'sh_x', command: 'ls' })).error).toContain('终端会话不存在: sh_x')
})

test.each([
  ['a program', 'echo before; sleep 30', 'stays'],
  ['the shell itself', 'echo before; while :; do :; done', ''],
])('after a time-out of %s the next command runs undisturbed', async (_name, command, state) => {
  await run('kept=stays')
  expect(await run(command, 1000)).toEqual({
    success: false,
    output: 'before\n[命令超时，已中断]',
    error: '命令超时，已中断',
  })
  expect((await run('echo "[$kept]"; pwd')).output).toBe(`[${state}]\n${folder}`)
})

test('an interrupted command answers with what it has printed, and a second kill ends the shell', async () => {
  const running = run('echo started; touch started; sleep 30')
  expect(shells.shellSessionList()[0]?.pending).toBe(true)
  await vi.waitFor(() => expect(readdirSync(folder)).toContain('started'))
  // what it has printed stands in the pipe by now
  await new Promise((resolve) => setTimeout(resolve, 50))
  shells.shellKill(sessionId)
  expect(await running).toMatchObject({ success: false, output: 'started\n[已中断当前命令]' })
  expect((await run('echo next')).output).toBe('next')
  shells.shellKill(sessionId)
  expect(shells.shellSessionList()).toEqual([])
})

test('a command that prints without end is ended, and the shell goes on', async () => {
  await run('kept=stays')
  const { output } = await run('echo first; yes')
  expect(output.startsWith('first\ny\ny\n')).toBe(true)
  expect(output.endsWith('[命令输出超过 10 MB，已结束]')).toBe(true)
  expect(output.length).toBeLessThan(11 * 1024 * 1024)
  expect((await run('echo "[$kept]"')).output).toBe('[stays]')
})

test('a shell that ends says so', async () => {
  expect((await run('echo bye; exit 4')).output).toBe('bye\n[Shell 进程已退出 (code 4)]')
  expect(shells.shellSessionList()).toEqual([])
})

test('old shells go when nothing runs in them', async () => {
  const busy = shells.shellSpawn(folder)
  const running = shells.shellExec({ sessionId: busy, command: 'sleep 0.3' })
  now += 31 * 60 * 1000
  shells.sweep()
  expect(shells.shellSessionList().map(({ id }) => id)).toEqual([busy])
  await running
})
