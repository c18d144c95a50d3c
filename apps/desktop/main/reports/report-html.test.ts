import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AttachmentStore } from '../attachments/attachment-store.ts'
import { type ReportFile, ReportPages, reportFileName } from './report-html.ts'

let folder: string
let opened: string[]
let openPath: (path: string) => Promise<string>
let pages: ReportPages
let user: string

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'pages-'))
  opened = []
  user = 'anna'
  openPath = async () => ''
  const attachments = new AttachmentStore(folder)
  attachments.initAttachmentStore()
  pages = new ReportPages({
    folder: join(folder, 'reports'),
    host: {
      openPath: (path) => {
        opened.push(path)
        return openPath(path)
      },
      openExternal: async (url) => void opened.push(url),
    },
    fileOfAttachment: (url) => attachments.taskFileOf(url),
    getUserId: () => user,
  })
})
afterEach(() => {
  rmSync(folder, { recursive: true })
  vi.restoreAllMocks()
})

const report: ReportFile = { date: '2026-10-29', cwd: 'D:\\work\\shop\\', cli: 'claude' }

async function saved(html: string): Promise<string> {
  const answer = await pages.saveAndOpenReport(html, report)
  if (!answer.ok) throw new Error(answer.error)
  const [head, ...page] = readFileSync(answer.filePath, 'utf8').split('\n')
  expect(head).toContain("script-src 'none'")
  return page.join('\n')
}

const file = (name: string, content = name) => {
  const path = join(folder, name)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, content)
  return path
}

const figure = (path: string, url = '') =>
  `<figure class="rp-att-img" data-local-path="${path}" data-file-url="${url}"><img alt="a > b" data-placeholder="1"></figure>`
const link = (path: string, url = '') =>
  `<a class="rp-att-file" href="#" data-local-path="${path}" data-file-url="${url}">file</a>`
const filledFigure = (source: string) => `<figure class="rp-att-img"><img alt="a > b" src="${source}"></figure>`
const filledLink = (address: string) =>
  `<a class="rp-att-file" href="${address}" target="_blank" rel="noopener">file</a>`
const MISSING_FIGURE = '<figure class="rp-att-img att-missing"><img alt="a > b" data-placeholder="1"></figure>'

test('a page whose tags never end holds nothing up', async () => {
  const page = `${'<figure>'.repeat(100_000)}${'<a "'.repeat(100_000)}`
  const before = process.cpuUsage()
  expect(await saved(page)).toBe(page)
  // it took a minute
  expect(process.cpuUsage(before).user).toBeLessThan(10_000_000)
})

test('pictures come into the page, files beside it, and what is gone is marked', async () => {
  const large = file('large.jpg')
  truncateSync(large, 20 * 2 ** 20)
  file('attachments/1_$&.png', 'P')
  const places: [place: string, filled: string][] = [
    [figure(file('R&D/a.PNG', 'A').replace('&', '&amp;')), filledFigure('data:image/png;base64,QQ==')],
    [
      figure('/elsewhere/b.png', 'kelvaron-file://attachments/1_%24%26.png'),
      filledFigure('data:image/png;base64,UA=='),
    ],
    [figure('/elsewhere/b.png', 'https://cdn/b.png?a&amp;b'), filledFigure('https://cdn/b.png?a&amp;b')],
    [figure(large), filledFigure(`${ASSETS}/large.jpg`)],
    [figure(file('a.pdf')), MISSING_FIGURE],
    [figure('', 'kelvaron-file://attachments/..%2F..%2Fa.pdf'), MISSING_FIGURE],
    ['<figure><img src="chart.png"></figure>', '<figure><img src="chart.png"></figure>'],
    [link(file('one/注 1.txt', 'one')), filledLink(`${ASSETS}/%E6%B3%A8%201.txt`)],
    [link('/elsewhere/c.zip', 'https://cdn/c.zip'), filledLink('https://cdn/c.zip')],
    [link('/elsewhere/c.zip', 'javascript:alert(1)'), '<a class="rp-att-file att-missing" href="#">file</a>'],
    [link('/dev/zero'), '<a class="rp-att-file att-missing" href="#">file</a>'],
  ]
  const page = await saved(places.map(([place]) => place).join('\n'))
  expect(page.split('\n')).toEqual(places.map(([, filled]) => filled))
  expect(opened).toEqual([join(folder, 'reports', `${reportFileName(report, 0)}.html`)])
})

const ASSETS = `${reportFileName(report, 0)}.assets`

test('files of one name don’t take each other’s place', async () => {
  const page = await saved(link(file('one/a.txt', 'one')) + link(file('three/a.txt', 'three')))
  const copies = Array.from(page.matchAll(/href="([^"]+)"/g), (match) => join(folder, 'reports', match[1]!))
  expect(copies.map((copy) => readFileSync(copy, 'utf8'))).toEqual(['one', 'three'])
})

test('without the cloud the page that was saved last opens; one that can’t be opened is still saved', async () => {
  expect(await pages.openCachedReport(report)).toEqual({ ok: false, error: '本机还没有保存过这份日报' })
  openPath = async () => 'no program for it'
  const answer = await pages.saveAndOpenReport('<p>one', { ...report, project: 'the cloud’s name' })
  expect(await pages.openCachedReport(report)).toEqual(answer)
  user = 'bert'
  expect(await pages.openCachedReport(report)).toMatchObject({ ok: false })
  expect(opened.filter((address) => address.startsWith('file:///'))).toHaveLength(2)
  expect(await pages.saveAndOpenReport(' ', report)).toEqual({ ok: false, error: '日报 HTML 为空' })
  expect(existsSync(join(folder, 'reports'))).toBe(true)
})

test.each<[ReportFile, name: string]>([
  [report, '2026-10-29-shop-claude-'],
  [{ date: '2026/10/29', project: 'a:b', cli: ' x  "y". ' }, '2026-01-31-a_b-x _y_-'],
  [{ date: '', cwd: `/${'长'.repeat(60)}` }, `2026-01-31-${'长'.repeat(40)}-`],
  [{ date: '', cwd: '/' }, '2026-01-31-report-'],
])('%o lies in %s…', (wanted, name) => {
  const now = new Date(2026, 0, 31, 0, 5).getTime()
  expect(reportFileName(wanted, now).slice(0, -8)).toBe(name)
  expect(reportFileName({ ...wanted, cwd: `${wanted.cwd ?? ''}/` }, now)).not.toBe(reportFileName(wanted, now))
})
