import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { findProgram } from '../../test/support/find-program.ts'
import { providers } from '../agents/gemini/providers.ts'
import { SETTINGS_VARIABLE, startLine } from './start-line.ts'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'start-line-'))
  const agent = '#!/bin/sh\necho "$GEMINI_API_KEY,$GOOGLE_GEMINI_BASE_URL,$*"\n'
  writeFileSync(join(home, 'claude'), agent, { mode: 0o755 })
})
afterEach(() => rmSync(home, { recursive: true }))

/** As the program in front is called, and what runs the line. */
const SHELLS = [
  ['bash', ['bash', '-uc']],
  ['/usr/bin/zsh', ['zsh', '-uc']],
  ['-fish', ['fish', '-c']],
  // whatever shell is behind it, nobody knows its environment
  ['tmux', ['env', '-u', SETTINGS_VARIABLE, 'fish', '-c']],
] as const

test.skipIf(process.platform === 'win32').for(SHELLS)(
  'in %s an agent gets what is meant for it',
  ([front, shell], { skip }) => {
    skip(!findProgram(shell.at(-2)!), 'its shell is not installed')
    const [program, ...args] = shell
    const file = join(home, 'a "b" $HOME `id` \\ c')
    const run = (line: string, exported: Record<string, string> = {}) => {
      const env = { PATH: `${home}:${process.env.PATH}`, HOME: home, [SETTINGS_VARIABLE]: file, ...exported }
      return execFileSync(program, [...args, line], {
        env,
        encoding: 'utf8',
        stdio: ['ignore', 'pipe', 'inherit'],
      }).trim()
    }
    const own = { GEMINI_API_KEY: 'sk-own' }
    const { shellVariables: unwantedVariables = [], shellKey: keptKey } = providers

    expect(run(startLine('claude -c', { unwantedVariables }, front), own)).toBe(',,-c')
    if (program !== 'bash' && program !== 'zsh') {
      run('set -Ux GEMINI_API_KEY sk-everywhere')
      expect(run(startLine("A=1 claude 'it is'", { unwantedVariables }, front))).toBe(',,it is')
      expect(run(startLine('env A=1 claude -c', { unwantedVariables }, front))).toBe(',,-c')
      expect(run(startLine('export A="1 2" && claude', { unwantedVariables }, front))).toBe(',,')
      expect(run(startLine('string match -q a a && claude', { unwantedVariables }, front))).toBe(',,')
      run('set -eU GEMINI_API_KEY')
    }

    // one that reads its files only after a switch would send the shell's key to the provider
    const keeping = startLine('claude', { unwantedVariables: [], keptKey }, front)
    expect(run(keeping, own)).toBe(`sk-own,${keptKey?.usualAddress},`)
    expect(run(keeping, { ...own, GOOGLE_GEMINI_BASE_URL: 'https://own.test' })).toBe('sk-own,https://own.test,')
    // its key comes from the files as well
    expect(run(keeping)).toBe(',,')

    const settings = { option: '--settings', file }
    expect(run(startLine('claude -c', { settings, unwantedVariables: [] }, front))).toBe(`,,--settings ${file} -c`)
  },
)
