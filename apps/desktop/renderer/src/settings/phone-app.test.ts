import { expect, it } from 'vitest'
import { downloadMessage, readPhoneApp, versionLine } from './phone-app.ts'

it.each([
  [
    { answer: undefined, failure: '' },
    { ok: false, error: '读取失败' },
  ],
  [
    { answer: undefined, failure: 'timeout' },
    { ok: false, error: 'timeout' },
  ],
  [
    { answer: { ok: false }, failure: '' },
    { ok: false, error: '未知错误' },
  ],
])('reads %j as a failure', (result, info) => expect(readPhoneApp(result)).toEqual(info))

it('names the size only when it is known', () => {
  expect(versionLine({ version: '1.8.2', fileSize: 48_234_496 })).toBe('最新版 v1.8.2 · 46 MB')
  expect(versionLine({ version: '1.8.2' })).toBe('最新版 v1.8.2')
})

it.each([
  [{ answer: { ok: false, canceled: true }, failure: '' }, ''],
  [{ answer: { ok: true, path: '/home/u/app.apk' }, failure: '' }, '已保存：/home/u/app.apk'],
  [{ answer: { ok: false, error: '空间不足' }, failure: '' }, '下载失败：空间不足'],
  [{ answer: undefined, failure: '' }, '下载失败：未知错误'],
])('ends a download %j with %j', (result, text) => expect(downloadMessage(result)).toBe(text))
