/*
 * Checks the rules for a release draft as plain functions, without a page or a bridge. The
 * published list has three desktop releases and no Android one, so the same list gives the two
 * platforms different answers. Each draft starts from NEW_RELEASE and names only the fields that
 * matter to its case.
 */
import { type AppVersionRecord, appVersionRecord, read } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import {
  blockingWarning,
  codeOf,
  isComplete,
  NEW_RELEASE,
  type ReleaseDraft,
  sizeText,
  timeText,
  withFile,
} from './release-rules.ts'

const release = (version: string, versionCode: number): AppVersionRecord =>
  read(appVersionRecord, { version, versionCode, platform: 'desktop' })!
/**
 * The highest code, 9, stands in the middle, so taking simply the first or the last release would
 * fail.
 */
const releases = [release('0.1.9', 7), release('0.2.0', 9), release('0.1.0', 8)]
const draft = (fields: Partial<ReleaseDraft>): ReleaseDraft => ({ ...NEW_RELEASE, ...fields })
const fileOf = (name: string) => ({ path: `/${name}`, name, size: 1 })

test('the suggested code follows the platform until one is typed or read from a file', () => {
  // The desktop gets 9 + 1, and Android, without any release, 0 + 1. An emptied field is a typed
  // value too and doesn't jump back to the suggestion.
  expect(codeOf(draft({}), releases)).toBe('10')
  expect(codeOf(draft({ platform: 'android' }), releases)).toBe('1')
  expect(codeOf(draft({ platform: 'android', versionCode: '12' }), releases)).toBe('12')
  expect(codeOf(draft({ versionCode: '' }), releases)).toBe('')

  const filled = withFile(draft({}), fileOf('Pelora-1.0.42-CODE43.exe'))
  expect(filled).toMatchObject({ version: '1.0.42', versionCode: '43' })
  // A typed version wins over the one in the file name. Without a code in the name the field stays
  // undefined, which means the suggested one.
  expect(withFile(draft({ version: '1.0.41' }), fileOf('Pelora-1.0.42.exe'))).toMatchObject({
    version: '1.0.41',
    versionCode: undefined,
  })
})

// Some drafts break several rules, so the patterns also hold the order of the checks: the first
// has code 1, which is below 9, yet is told about its file name.
test.each<[string, Partial<ReleaseDraft>, RegExp, string?]>([
  ['another version in the name', { version: '0.1.0', versionCode: '1', file: fileOf('a-0.3.0.exe') }, /^安装包文件名/],
  ['a code that is not higher', { version: '0.1.0', versionCode: '9' }, /^versionCode 9 不大于该平台已发布的最大值 9/],
  ['the latest version again', { version: '0.2.0' }, /^桌面端按版本号比较：v0\.2\.0 不大于已发布最新 v0\.2\.0/],
  ['a fourth number', { version: '0.2.0.7' }, /^桌面端按版本号比较/],
  ['no more than what runs', { version: '0.2.1' }, /^版本 v0\.2\.1 不大于当前应用 v0\.3\.0/],
  ['a higher number with more digits', { version: '0.10.0' }, /^$/],
  ['what runs is unknown', { version: '0.2.1' }, /^$/, ''],
  ['the phone app, which has numbers of its own', { platform: 'android', version: '0.0.1' }, /^$/],
  ['a version still being typed', { version: '0' }, /^$/],
])('publishing is blocked for %s', (_, fields, warning, running = '0.3.0') => {
  expect(blockingWarning(draft(fields), releases, running)).toMatch(warning)
})

test('nothing is published before file, version and code are there', () => {
  const whole = { file: fileOf('a.exe'), version: '1.0.0' }
  expect(isComplete(draft(whole), releases)).toBe(true)
  for (const gap of [{ file: undefined }, { version: ' ' }, { versionCode: '' }]) {
    expect(isComplete(draft({ ...whole, ...gap }), releases)).toBe(false)
  }
})

test('sizes and times read well, also where there are none', () => {
  // 500_000 / 1024 is about 488.3. Exactly 1_048_576 bytes still count as KB, since MB begins
  // above that.
  expect([0, 500_000, 1_048_576, 101_000_000].map(sizeText)).toEqual(['—', '488 KB', '1024 KB', '96.3 MB'])
  expect([undefined, 0, 'soon', {}].map(timeText)).toEqual(['—', '—', '—', '—'])
  // Text and milliseconds for the same moment are compared with each other, so the test holds in
  // any time zone.
  expect(timeText('2026-07-29T11:20:36Z')).toBe(timeText(Date.UTC(2026, 6, 29, 11, 20, 36)))
})
