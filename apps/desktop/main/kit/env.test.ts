import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { environmentForBuild, scrubbedEnv } from './env-safety.ts'
import { readEnvValue } from './env-utils.ts'

let root: string

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'env-'))
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

test('terminals get everything but credentials', () => {
  const base = {
    PATH: '/bin',
    EMPTY: '',
    DATABASE_URL: 'postgres://localhost/db',
    KELVARON_USER_DATA_DIR: '/data',
    SSH_AUTH_SOCK: '/run/agent',
    OSS_ACCESS_KEY_ID: 'id',
    npm_config__authToken: 'x',
    MyPasswdFile: 'x',
    KELVARON_CLOUD_API_URL: 'http://127.0.0.1:1/secret-path',
  }
  expect(scrubbedEnv(base)).toEqual({
    PATH: '/bin',
    EMPTY: '',
    DATABASE_URL: 'postgres://localhost/db',
    KELVARON_USER_DATA_DIR: '/data',
  })
})

test('a build gets what a project may need, and no way into Pelora', () => {
  const own = { NPM_TOKEN: 'x', PATH: '/bin' }
  expect(environmentForBuild({ ...own, KELVARON_AGENT_BRIDGE_TOKEN: 'x', KELVARON_CLOUD_API_TOKEN: 'x' })).toEqual(own)
})

test('the environment wins over both files, whatever the order of the keys', () => {
  writeFileSync(join(root, '.env.local'), 'FIRST=file')
  expect(readEnvValue(root, ['FIRST', 'SECOND'], { SECOND: 'environment' })).toBe('environment')
})

test('an empty value hides nothing further down', () => {
  writeFileSync(join(root, '.env.local'), 'NAME=')
  writeFileSync(join(root, '.env'), 'NAME=deep')
  expect(readEnvValue(root, ['NAME'], { NAME: '' })).toBe('deep')
  expect(readEnvValue(root, ['OTHER'], {})).toBeUndefined()
})

test.each([
  ['another key of the same name', { KEY: 'official' }, 'KEY=gateway\nURL=http://gateway', undefined],
  ['another key of another name', { KEY: 'official', KEY2: 'gateway', URL2: 'http://gateway' }, '', undefined],
  ['the key itself', { KEY: 'mine' }, 'KEY=mine\nURL=http://mine', 'http://mine'],
  ['no key', { KEY: 'mine' }, 'URL2=http://mine', 'http://mine'],
])('a key goes to an address that stands beside %s: %j, %j', (_, environment, file, address) => {
  writeFileSync(join(root, '.env.local'), file)
  expect(readEnvValue(root, ['URL', 'URL2'], environment, ['KEY', 'KEY2'])).toBe(address)
})

test.each([
  ['NAME="two  words"', 'two  words'],
  [`NAME="mixed'`, 'mixed'],
  ['NAME=value # stays', 'value # stays'],
  ['NAME=first\nNAME=second', 'second'],
  ['\uFEFFNAME = windows \r\nOTHER=1\r\n', 'windows'],
  ['export NAME=x', undefined],
  ['#NAME=x', undefined],
  ['name=x', undefined],
])('the line %j gives %j', (text, value) => {
  writeFileSync(join(root, '.env'), text)
  expect(readEnvValue(root, ['NAME'], {})).toBe(value)
})
