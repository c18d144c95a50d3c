import { Terminal } from '@xterm/headless'
import { describe, expect, test } from 'vitest'
import ash from '../../../test/fixtures/rehearsals/ash.json'
import bash from '../../../test/fixtures/rehearsals/bash.json'
import dash from '../../../test/fixtures/rehearsals/dash.json'
import zsh from '../../../test/fixtures/rehearsals/zsh.json'
import { shownLineIn } from '../emulator/shown-line.ts'
import { LineCapture } from './line-capture.ts'

type Event = readonly ['out' | 'key', string]

/** Plays keys and output in the order in which a terminal at the end of a slow connection saw them. */
async function commandsIn(events: readonly Event[]): Promise<string[]> {
  const commands: string[] = []
  const capture = new LineCapture((command) => commands.push(command))
  const terminal = new Terminal({ cols: 80, rows: 24, allowProposedApi: true })
  terminal.onLineFeed(() => {
    const line = shownLineIn(terminal.buffer.active, 1)
    if (line) capture.lineLeft(line)
  })
  for (const [kind, data] of events) {
    if (kind === 'key') capture.input(data, shownLineIn(terminal.buffer.active))
    else {
      capture.receive(data)
      await new Promise<void>((written) => terminal.write(data, written))
      capture.outputShown(shownLineIn(terminal.buffer.active))
    }
  }
  return commands
}

const keys = (text: string): Event[] => [...text].map((key) => ['key', key])

describe('a rehearsal on a real server: host key, password, haste, questions, history, completion', () => {
  const longLine =
    "echo 'a long line that goes on beyond the edge of the terminal, as they do in life' > app/out.txt # 备注"
  const typed = ['./app/run.sh in-haste', 'sh ask.sh', 'sh ask.sh 0.4']
  const recalled = ['./app/run.sh again', './app/run.sh again', 'ls releases/v1']
  test.each([
    ['bash', bash, [...typed, ...recalled, longLine, 'sleep 0.3', 'echo ahead', 'exit']],
    ['zsh', zsh, [...typed, ...recalled, longLine, 'sleep 0.3', 'echo ahead', 'exit']],
    ['ash', ash, [...typed, ...recalled, longLine, 'sleep 0.3', 'echo ahead', 'exit']],
    // this shell shows what was typed ahead like any answer to a program, so nobody can know that it was a command
    ['dash', dash, [...typed, longLine, 'sleep 0.3', 'exit']],
  ])('%s', async (_shell, events, expected) => {
    expect(await commandsIn(events as unknown as readonly Event[])).toEqual(expected)
  })
})

const prompt: Event = ['out', 'root@web:~# ']
/** The shell shows each key. */
const echoed = (text: string): Event[] =>
  keys(text).flatMap(([kind, key]): Event[] => [
    [kind, key],
    ['out', key === '\r' ? '\r\n' : key],
  ])

test.each<[string, Event[], string[]]>([
  ['a redirection is no prompt', [prompt, ...echoed('sh start.sh > app.log # now\r')], ['sh start.sh > app.log # now']],
  [
    'a password after a long greeting that looks like a prompt',
    [['out', `${'# '.repeat(300)}\r\nroot@web's password: `], ...keys('secret\r'), ['out', '\r\n'], prompt],
    [],
  ],
  [
    'a code asked for in words nobody knows, and shown later',
    [prompt, ['out', '\r\nPIN for the token: '], ...keys('4711\r'), ['out', '\r\n'], prompt, ...echoed('echo 4711\r')],
    ['echo 4711'],
  ],
  [
    'a password typed ahead of its question',
    [prompt, ...keys('sudo id\rsecret\r'), ['out', 'sudo id\r\n[sudo] password for me: \r\nroot@web:~# secret\r\n']],
    ['sudo id'],
  ],
  [
    'commands typed while another one runs',
    [
      prompt,
      ...echoed('sh stop.sh\r'),
      ...echoed('sh start.sh'),
      ['out', 'root@web:~# sh start.sh'],
      ...echoed('\r'),
      ...echoed('ls'),
      ['out', 'root@web:~# ls'],
      ...echoed(' -l\r'),
    ],
    ['sh stop.sh', 'sh start.sh', 'ls -l'],
  ],
  [
    'a command typed right behind a password',
    [prompt, ...echoed('sudo id\r'), ['out', 'Password: '], ...keys('secret\rls\r'), ['out', '\r\nroot@web:~# ls\r\n']],
    ['sudo id', 'ls'],
  ],
  [
    'a command given up',
    [prompt, ...echoed('rm -rf x'), ['key', '\x03'], ['out', '^C\r\n'], prompt, ...echoed('ls\r')],
    ['ls'],
  ],
  [
    'a command over two lines',
    [prompt, ...echoed('docker run \\\r'), ['out', '> '], ...echoed('web\r')],
    ['docker run web'],
  ],
  [
    'a folder that is not there',
    [prompt, ...echoed('cd wwww\r'), ['out', '-bash: cd: ww'], ['out', 'ww: No such file or directory\r\n'], prompt],
    [],
  ],
  [
    'the folder that is there, at once',
    [prompt, ...echoed('cd ww\r'), ['out', "sh: 1: cd: can't cd to ww\r\n"], prompt, ...echoed('cd www\r'), prompt],
    ['cd www'],
  ],
  ['an unusual prompt', [prompt, ...echoed('zsh\r'), ['out', 'λ '], ...echoed('id\r')], ['zsh', 'id']],
  [
    'the time at the right end of the line',
    [
      ['out', '\x1b[50C18:50:29\x1b[58Dweb % '],
      ...echoed('ls app\r'),
      ['out', '\x1b[50C18:50:31\x1b[58Dweb % '],
      ...keys('cd a\t'),
      ['out', 'cd app/'],
      ...echoed('\r'),
      ['out', 'web % '],
    ],
    ['ls app', 'cd app/'],
  ],
  ['an editor', [prompt, ['out', '\x1b[?1049h# a\r\n'], ...echoed('i# rm x\r'), ['out', '\x1b[?1049l'], prompt], []],
  [
    'what the terminal answers by itself',
    [prompt, ...keys('ab'), ['key', '\x1b[?1;2c'], ...keys('c\r'), ['out', 'abc\r\n']],
    ['abc'],
  ],
])('%s', async (_what, events, expected) => {
  expect(await commandsIn(events)).toEqual(expected)
})

test('each line of a paste is a command, the unfinished one once it is ended', () => {
  const commands: string[] = []
  const capture = new LineCapture((command) => commands.push(command))
  const line = (text: string) => ({ text, cursor: text.length, isFull: false })
  capture.receive('$ ')
  capture.input('cd /srv\rsh stop.sh\rsh st', line('$ '), true)
  for (const text of ['$ cd /srv', '$ sh stop.sh']) capture.lineLeft(line(text))
  expect(commands).toEqual(['cd /srv', 'sh stop.sh'])
  capture.input('art.sh\r', line('$ sh st'), true)
  capture.lineLeft(line('$ sh start.sh'))
  expect(commands).toEqual(['cd /srv', 'sh stop.sh', 'sh start.sh'])
})
