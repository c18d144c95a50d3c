import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Plink } from './plink.ts'

const PROGRAM = 'the real program'
const sha256 = createHash('sha256').update(PROGRAM).digest('hex')

let home: string
let server: Server
let url: string
let body: string

beforeEach(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  home = mkdtempSync(join(tmpdir(), 'plink-'))
  body = PROGRAM
  server = createServer((_request, response) => response.end(body))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/plink.exe`
})

afterEach(() => {
  server.close()
  rmSync(home, { recursive: true })
  vi.restoreAllMocks()
})

const tools = (platform: NodeJS.Platform = 'win32') => new Plink({ home, platform, release: { url, sha256 } })

test('the client is fetched once, and only the right one is kept', async () => {
  body = 'something else'
  await tools().prewarmPlink()
  expect(tools().findPlink()).toBeUndefined()
  expect(readdirSync(join(home, '.kelvaron'))).toEqual([])

  body = PROGRAM
  await tools().prewarmPlink()
  const found = join(home, '.kelvaron', 'plink.exe')
  expect(tools().findPlink()).toBe(found)
  expect(readFileSync(found, 'utf8')).toBe(PROGRAM)
  body = 'something newer'
  await tools().prewarmPlink()
  expect(readFileSync(found, 'utf8')).toBe(PROGRAM)
})

test('a download that merely lies around gets no password, unless it is the right one', () => {
  const file = join(home, 'Downloads', 'plink.exe')
  mkdirSync(join(home, 'Downloads'))
  writeFileSync(file, 'something else')
  expect(tools().findPlink()).toBeUndefined()
  writeFileSync(file, PROGRAM)
  expect(tools().findPlink()).toBe(file)
})

test('other systems have no use for it', async () => {
  await tools('linux').prewarmPlink()
  expect(readdirSync(home)).toEqual([])
})
