import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  lstatSync,
  mkdirSync,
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
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { atomicWrite, OWNER_ONLY } from './atomic-write.ts'

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'atomic-write-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

describe.skipIf(process.platform === 'win32')('rights and links', () => {
  test('a shared file stays shared until a key comes into it', () => {
    const file = join(folder, 'settings.json')
    writeFileSync(file, 'old')
    chmodSync(file, 0o664)
    atomicWrite(file, 'new')
    expect(statSync(file).mode & 0o777).toBe(0o664)
    atomicWrite(file, 'KEY=1', OWNER_ONLY)
    expect(statSync(file).mode & 0o777).toBe(0o600)
  })

  test('a new file with a key is never readable for others, even after a crash left a wider temporary file', () => {
    const file = join(folder, 'keys.env')
    writeFileSync(`${file}.kelvaron-tmp`, 'left over', { mode: 0o644 })
    atomicWrite(file, 'KEY=1', OWNER_ONLY)
    expect(statSync(file).mode & 0o777).toBe(0o600)
    expect(readdirSync(folder)).toEqual(['keys.env'])
  })

  test.each([true, false])('writes through all links, also from a linked folder (to a file: %s)', (exists) => {
    mkdirSync(join(folder, 'dotfiles/agent'), { recursive: true })
    if (exists) writeFileSync(join(folder, 'dotfiles/config'), 'old')
    const links = {
      agent: 'dotfiles/agent',
      'dotfiles/agent/config': '../this-computer',
      'dotfiles/this-computer': 'config',
    }
    for (const [link, target] of Object.entries(links)) symlinkSync(target, join(folder, link))
    atomicWrite(join(folder, 'agent/config'), 'new')
    for (const link of Object.keys(links)) expect(lstatSync(join(folder, link)).isSymbolicLink()).toBe(true)
    expect(readFileSync(join(folder, 'dotfiles/config'), 'utf8')).toBe('new')
  })

  test('takes the place of nothing that is no file', () => {
    const pipe = join(folder, 'pipe')
    execFileSync('mkfifo', [pipe])
    expect(() => atomicWrite(pipe, 'text')).toThrow('不是普通文件')
    expect(statSync(pipe).isFIFO()).toBe(true)
  })
})

test('a failed write leaves no temporary file', () => {
  mkdirSync(join(folder, 'taken', 'by a folder'), { recursive: true })
  expect(() => atomicWrite(join(folder, 'taken'), 'text')).toThrow()
  expect(readdirSync(folder)).toEqual(['taken'])
})
