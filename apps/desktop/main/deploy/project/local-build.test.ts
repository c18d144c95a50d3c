import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { waitFor } from '../../../test/support/wait-for.ts'
import { isAlive } from '../../kit/process-tree.ts'
import { buildShell, ConsoleLines, runLocal } from './local-build.ts'

let folder: string
let lines: string[]
let run: AbortController
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'build-'))
  lines = []
  run = new AbortController()
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const build = (command: string, place = folder) =>
  runLocal(run, { folder: place, command, environment: process.env, onLine: (line) => lines.push(line) })

describe.skipIf(process.platform === 'win32')('a build', () => {
  test('tells what it prints and how it ended', async () => {
    writeFileSync(join(folder, 'build.sh'), 'echo "  in $(basename "$PWD")"; echo oops >&2; exit 3')
    expect(await build('build.sh')).toEqual({ ok: false, code: 3 })
    expect(lines.sort()).toEqual([`  in ${folder.split('/').at(-1)}`, 'oops'])
    expect(await build('true', join(folder, 'none'))).toEqual({ ok: false, code: null })
    expect(lines.at(-1)).toBe(`目录不存在：${folder}/none`)
  })

  test('that is stopped ends with everything that it has started', async () => {
    const building = build('(trap "" HUP TERM; echo $BASHPID > inner; while :; do sleep 0.1; done) & wait')
    const inner = Number(await waitFor(() => existsSync(join(folder, 'inner')) && read('inner'), 'the build'))
    run.abort()
    expect(await building).toEqual({ ok: false, code: null })
    await waitFor(() => !isAlive(inner), 'the end of what the build had started')
  })

  test('has ended although something that it started keeps the output open', async () => {
    expect(await build('sleep 20 & echo $! > left; echo built')).toEqual({ ok: true, code: 0 })
    expect(lines).toEqual(['built'])
    process.kill(Number(read('left')))
  })

  test('gets one key for each pause', async () => {
    const pause = 'printf "请按任意键继续. . . Press any key to continue . . . "; read x; echo $((++n))'
    expect(await build(`n=0; ${pause}; sleep 1; ${pause}`)).toEqual({ ok: true, code: 0 })
    expect(lines.filter((line) => line.includes('已自动回车'))).toHaveLength(2)
    expect(lines.at(-1)).toBe('2')
  })

  const read = (name: string) => readFileSync(join(folder, name), 'utf8').trim()
})

test('characters stay whole, whatever the encoding and wherever the output is cut', () => {
  const gbk = Buffer.from([0xb9, 0xb9, 0xbd, 0xa8, 0xb3, 0xc9, 0xb9, 0xa6])
  const output = Buffer.concat([Buffer.from('编译 ✓\r\n'), gbk, Buffer.from('\r\nEnde')])
  for (const size of [1, 2, 3, 5, 100]) {
    const console = new ConsoleLines()
    const lines: string[] = []
    for (let at = 0; at < output.length; at += size) lines.push(...console.add(output.subarray(at, at + size)))
    expect([...lines, console.rest()]).toEqual(['编译 ✓', '构建成功', 'Ende'])
  }
})

test('Windows gets the command as it was written', () => {
  const command = 'call "C:\\my tools\\build.bat" "a b"'
  expect(buildShell(command, 'C:\\x', 'win32')).toEqual({ file: 'cmd.exe', args: ['/s', '/c', `"${command}"`] })
})
