import { execFileSync } from 'node:child_process'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import type { ShellName } from '../../../test/support/ssh-server.ts'
import { RemoteShell } from './remote-shell.ts'
import type { SshSession } from './ssh.ts'

const LIMIT_MS = 60_000
/** As before 5.1: it doesn't say when it reads. */
const oldBash = 'bind "set enable-bracketed-paste off" 2>/dev/null;'

const shells: [name: string, shell: ShellName, rc: string][] = [
  ['bash whose prompt is made anew each time', 'bash', String.raw`PROMPT_COMMAND='PS1="[\u@\h \W] $(date +%T) # "'`],
  ['an old bash with a prompt of two lines', 'bash', String.raw`${oldBash} PS1='\n\u@\h \w [\t]\n❯ '`],
  [
    'zsh with prompts on both sides',
    'zsh',
    String.raw`PROMPT=$'\n%~\n%# '; RPROMPT='%T'; precmd() { PROMPT="$PROMPT" }`,
  ],
  ['dash', 'dash', ''],
  ['busybox', 'ash', String.raw`PS1='\w \$ '`],
]

describe.concurrent('a command has ended when its shell is free again, and not when it looks so', () => {
  beforeEach(() => void vi.spyOn(console, 'log').mockImplementation(() => undefined))

  test.each(shells.filter(([, shell]) => isInstalled(shell)))('%s', async (_name, shell, rc) => {
    const stage = await DeployStage.open({ shell, rc })
    try {
      const login = await stage.ssh.loginsOf(stage.run, stage.server).openSshSession({ limitMs: LIMIT_MS })
      expect(login).toHaveProperty('session')
      await tryCommands(login.session!)
      login.session?.dispose()
      await stage.allClosed()
    } finally {
      await stage.close()
    }
  })
})

async function tryCommands(session: SshSession): Promise<void> {
  const long = '你好 world '.repeat(30)
  for (const [command, output, status] of [
    ['printf abc; (exit 3)', 'abc', 3],
    [`echo "${long}"`, long.trim(), 0],
    ["printf 'root@web:~# '; sleep 1.5; echo done", 'root@web:~# done', 0],
    [`for i in 1 2 3; do printf '\\r%s5%% # ' $i; sleep 0.7; done; echo; echo ok`, '35% # \nok', 0],
    // as npm turns its wheel
    [`for i in 1 2 3; do printf '%s\\033[1G\\033[0K' $i; done; echo added`, 'added', 0],
    ['seq 1 20000 | tail -n 3', '19998\n19999\n20000', 0],
  ] as const) {
    const end = await session.run(command, LIMIT_MS)
    expect({ command, ...end }).toMatchObject({ command, state: 'free', output, status })
  }
  expect(await session.run('sleep 1', 100)).toMatchObject({ state: 'late' })
  expect(await session.run('echo next', LIMIT_MS)).toMatchObject({ state: 'free', output: 'next' })
  // a job that ends while the next line is typed makes some shells draw their prompt once more
  await session.run('sleep 0.3 &', LIMIT_MS)
  await new Promise((resolve) => setTimeout(resolve, 280))
  const end = await session.run('sleep 1; echo last', LIMIT_MS)
  expect(end).toMatchObject({ state: 'free', output: expect.stringContaining('last') })
}

function isInstalled(shell: ShellName): boolean {
  try {
    execFileSync('which', [shell === 'ash' ? 'busybox' : shell])
    return true
  } catch {
    return false
  }
}

describe('without a server', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  /** A shell that has logged in and got its own prompt, whose name is in what was typed for it. */
  async function freeShell() {
    const typed: string[] = []
    const shell = new RemoteShell((keys) => {
      typed.push(keys)
      return true
    })
    const login = shell.login(LIMIT_MS, undefined)
    shell.feed('[root@web ~]# ')
    await vi.advanceTimersByTimeAsync(100)
    const name = /\[(pl-\w+):/.exec(typed[0]!)![1]
    const prompt = (status = 0, serial = 1) => `[${name}:${serial}:${status}]$ `
    shell.feed(`${typed[0]}\n${prompt()}`)
    await vi.advanceTimersByTimeAsync(100)
    expect(await login).toMatchObject({ state: 'free' })
    typed.length = 0
    return { shell, typed, prompt }
  }

  test('a prompt that comes in pieces, and one that is drawn while the command is typed', async () => {
    const { shell, typed, prompt } = await freeShell()
    const end = shell.run('make all', LIMIT_MS)
    shell.feed(`\r\n[1]+ Done\r\n${prompt()}`)
    await vi.advanceTimersByTimeAsync(1000)
    shell.feed('\x1b[?20')
    shell.feed('04l\r\nbuilt\r\n')
    await vi.advanceTimersByTimeAsync(30_000)
    for (const piece of prompt(2)) shell.feed(piece)
    await vi.advanceTimersByTimeAsync(100)
    expect(await end).toEqual({ state: 'free', status: 2, output: 'built' })
    expect(typed).toEqual(['make all\r'])
  })

  test('a slow echo is no question, and an echo that never comes hides no end', async () => {
    const { shell, typed, prompt } = await freeShell()
    const end = shell.run('echo "Ready?" | tr a b', LIMIT_MS)
    shell.feed('echo "Ready?')
    await vi.advanceTimersByTimeAsync(2000)
    shell.feed('\x1b[1m" | whatever\r\nReady\r\n')
    await vi.advanceTimersByTimeAsync(1000)
    shell.feed(prompt())
    await vi.advanceTimersByTimeAsync(10_000)
    expect(typed.slice(1)).toEqual([' pl=2\r'])
    shell.feed(prompt(0, 2))
    await vi.advanceTimersByTimeAsync(100)
    expect(await end).toEqual({ state: 'free', status: 0, output: 'Ready' })
  })

  test('a password that a dying line no longer hides is shown to nobody', async () => {
    const { shell } = await freeShell()
    const lines: string[] = []
    const asked = shell.run('su - app', LIMIT_MS, (line) => void lines.push(line))
    shell.feed('su - app\r\nPassword: ')
    await vi.advanceTimersByTimeAsync(1000)
    expect(await asked).toMatchObject({ state: 'asks', question: 'password' })
    shell.press('tulip\r', true)
    const end = shell.wait(LIMIT_MS)
    shell.feed('tulip\r\nConnection to web closed.\r\n')
    shell.end()
    expect(await end).toMatchObject({ state: 'gone', output: expect.stringContaining('closed') })
    expect([...lines, (await end).output].join()).not.toContain('tulip')
  })

  test('an answer that nobody has read is gone before the next command is typed', async () => {
    const { shell, typed, prompt } = await freeShell()
    const end = shell.run('cp b a', LIMIT_MS)
    shell.feed("cp b a\r\ncp: overwrite 'a'? ")
    await vi.advanceTimersByTimeAsync(1000)
    expect(typed).toEqual(['cp b a\r', 'y\r'])
    shell.feed(`yes\r\n${prompt()}`)
    await vi.advanceTimersByTimeAsync(1000)
    expect(typed.at(-1)).toBe(' pl=2\r')
    shell.feed(`y\r\ny: command not found\r\n${prompt(127)} pl=2\r\n`)
    await vi.advanceTimersByTimeAsync(1000)
    expect(() => shell.run('rm x', LIMIT_MS)).toThrow()
    shell.feed(prompt(0, 2))
    await vi.advanceTimersByTimeAsync(100)
    expect(await end).toEqual({ state: 'free', status: 0, output: "cp: overwrite 'a'? yes" })
  })

  test('what a script wants to overwrite or remove is for its user to answer', async () => {
    const { shell, typed } = await freeShell()
    const end = shell.run('./cp.sh && rm-old', LIMIT_MS)
    shell.feed("./cp.sh && rm-old\r\nrm: remove write-protected regular file 'orders.db'? ")
    await vi.advanceTimersByTimeAsync(1000)
    expect(await end).toMatchObject({ state: 'asks', question: 'choice' })
    expect(typed).toEqual(['./cp.sh && rm-old\r'])
  })

  test('a file without line ends holds nothing up, whatever it looks like, nor do blanks without end', async () => {
    const { shell, prompt } = await freeShell()
    const end = shell.run('cat app.min.js', LIMIT_MS)
    shell.feed('cat app.min.js\r\n')
    const before = process.cpuUsage()
    shell.feed('(y/'.repeat(100_000))
    shell.feed(`${'\r'.repeat(300_000)}${' '.repeat(300_000)}${'\r\n'.repeat(300_000)}end\r\n${prompt()}`)
    await vi.advanceTimersByTimeAsync(1000)
    expect(await end).toMatchObject({ state: 'free', status: 0, output: expect.stringMatching(/\nend$/) })
    // it took minutes
    expect(process.cpuUsage(before).user).toBeLessThan(20_000_000)
  })

  test('endless output neither fills the memory nor hides the end', async () => {
    const { shell, prompt } = await freeShell()
    const end = shell.run('yes', LIMIT_MS)
    shell.feed('yes\r\n')
    const chunk = 'y\r\n'.repeat(10_000)
    for (let count = 0; count < 1000; count++) shell.feed(chunk)
    shell.feed(`^C\r\n${prompt(130)}`)
    await vi.advanceTimersByTimeAsync(100)
    const { output } = await end
    expect(output.length).toBeLessThan(4_000_000)
    expect(output.slice(-6)).toBe('y\ny\n^C')
  })
})
