import { createHash, randomBytes } from 'node:crypto'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { nextFireTime } from './cron.ts'
import { type LocalCloud, startLocalCloud } from './index.ts'

let cloud: LocalCloud
let token: string

beforeEach(async () => {
  cloud = await startLocalCloud()
  token = cloud.loginToken()
})

afterEach(() => cloud.close())

async function ask(method: string, path: string, body?: unknown, asked = token) {
  const headers = { authorization: `Bearer ${asked}`, 'content-type': 'application/json' }
  const answer = await fetch(`${cloud.url}/api/v1/${path}`, {
    method,
    headers,
    ...(body !== undefined && { body: JSON.stringify(body) }),
  })
  return { status: answer.status, body: (await answer.json()) as Record<string, unknown> & { id: string } }
}

/** A socket that keeps what it hears. */
async function connect(path: string): Promise<{ socket: WebSocket; heard: Record<string, unknown>[] }> {
  const socket = new WebSocket(`${cloud.url.replace('http', 'ws')}${path}?token=${token}`)
  const heard: Record<string, unknown>[] = []
  socket.on('message', (data) => heard.push(JSON.parse(String(data))))
  await new Promise((resolve) => socket.on('open', resolve))
  return { socket, heard }
}

test('a plan reaches every desktop, the newer content stays, and what was deleted does not come back', async () => {
  const { socket, heard } = await connect('/api/bridge')
  const registration = { type: 'register', deviceId: 'desktop-a', name: 'A', pairCode: 'AB12CD34', token }
  socket.send(JSON.stringify(registration))
  await cloud.relay.desktop()

  const plan = { id: 'sp_1', name: 'first', createdAt: 1, updatedAt: 10, lastRun: { at: 5 } }
  expect((await ask('PATCH', 'planner/tasks/sp_1', plan)).status).toBe(404)
  expect((await ask('POST', 'planner/tasks', plan)).body).toMatchObject(plan)
  await ask('PATCH', 'planner/tasks/sp_1', { ...plan, name: 'older', updatedAt: 9, lastRun: { at: 7 } })
  expect((await ask('GET', 'planner/tasks')).body.plans).toMatchObject([{ name: 'first', lastRun: { at: 7 } }])
  expect((await ask('GET', 'planner/tasks', undefined, cloud.loginToken('other'))).body.plans).toEqual([])

  expect((await ask('DELETE', 'planner/tasks/sp_1')).status).toBe(200)
  await ask('POST', 'planner/tasks', plan)
  expect((await ask('GET', 'planner/tasks')).body.plans).toEqual([])
  await ask('POST', 'planner/tasks', { ...plan, updatedAt: 11 })
  await vi.waitFor(() =>
    expect(heard.map(({ type }) => type)).toEqual([
      'registered',
      'plan:created',
      'plan:updated',
      'plan:deleted',
      'plan:deleted',
      'plan:created',
    ]),
  )
})

test('a phone pairs by code, asks its desktop and hears what that tells', async () => {
  const phone = await connect('/api/phone')
  const desktop = await connect('/api/bridge')
  const registration = { type: 'register', deviceId: 'desktop-a', name: 'Werkbank', pairCode: 'AB12CD34', token }
  desktop.socket.send(JSON.stringify(registration))
  desktop.socket.on('message', (data) => {
    const { type, requestId, method } = JSON.parse(String(data))
    if (type !== 'request') return
    desktop.socket.send(JSON.stringify({ type: 'web:proxy:chunk', requestId, seq: 0, data: 'aGk=' }))
    desktop.socket.send(JSON.stringify({ type: 'response', requestId, body: { method } }))
  })
  await cloud.relay.desktop()

  const request = { type: 'request', requestId: '1', deviceId: 'desktop-a', method: 'term:list' }
  phone.socket.send(JSON.stringify(request))
  phone.socket.send(JSON.stringify({ type: 'pair', pairCode: 'guess123' }))
  phone.socket.send(JSON.stringify({ type: 'pair', pairCode: 'ab12cd34' }))
  phone.socket.send(JSON.stringify({ ...request, requestId: '2' }))
  await vi.waitFor(() => expect(phone.heard.at(-1)).toMatchObject({ requestId: '2', body: { method: 'term:list' } }))
  desktop.socket.send(JSON.stringify({ type: 'term:output', sessionId: 's', data: 'hi' }))
  await vi.waitFor(() => expect(phone.heard.at(-1)).toMatchObject({ type: 'term:output', deviceId: 'desktop-a' }))
  desktop.socket.close()
  const isOffline = { type: 'devices', devices: [{ deviceId: 'desktop-a', name: 'Werkbank', online: false }] }
  await vi.waitFor(() => expect(phone.heard.at(-1)).toEqual(isOffline))
  expect(phone.heard.map(({ type }) => type)).toEqual([
    'devices',
    'devices',
    'response',
    'error',
    'paired',
    'devices',
    'web:proxy:chunk',
    'response',
    'term:output',
    'devices',
  ])
  phone.socket.close()
})

test('deltas complete a record, and its day becomes a page without anything foreign in it', async () => {
  const startedAt = Date.now()
  const record = {
    ...{ sessionId: 's1', project: '<b>订单</b>', cwd: '/code/a b', cliCmd: 'claude', label: 'one', group: 'G' },
    ...{ startedAt, endedAt: startedAt + 1, activeMs: 60_000, outputBytes: 5, exitCode: -1, summary: 'said' },
    tasks: [
      { id: 't1', title: 'fix "it"', detail: 'before after', status: 'done', imageAnchors: [{ name: 'a.png', at: 7 }] },
      {
        id: 't2',
        title: 'gave up',
        detail: '',
        status: 'aborted',
        startedAt: startedAt - 86_400_000,
        finishedAt: startedAt,
      },
    ],
    rounds: [
      { roundId: 's1:1', at: startedAt, taskId: 't1', summary: 'done', tokens: { input: 1, output: 2, cacheRead: 3 } },
    ],
  }
  await ask('POST', 'report/records/partial?deviceId=d', record)
  const round = { roundId: 's1:2', at: startedAt + 5, summary: 'more' }
  await ask('POST', 'report/records/partial?deviceId=d', {
    ...record,
    summary: '',
    endedAt: 0,
    label: 'old',
    tasks: [],
    rounds: [round],
  })

  expect((await ask('GET', 'report/records?days=1&deviceId=d')).body.items).toMatchObject([
    { label: 'one', summary: 'said', groupName: 'G', tasks: [{ id: 't1' }, {}], rounds: [{}, { summary: 'more' }] },
  ])
  expect((await ask('GET', 'report/records?days=1&deviceId=other')).body.items).toEqual([])
  expect((await ask('GET', 'report/projects')).body.items).toMatchObject([{ cwd: '/code/a b', totalInputTokens: 4 }])

  expect((await ask('POST', 'report/day-docs', {})).body).toEqual({ ok: true, produced: 1 })
  const { html, date } = (await ask('POST', 'report/session-doc', { sessionId: 's1' })).body
  expect(html).toContain('&#60;b&#62;订单')
  expect(html).toContain('fix &#34;it&#34;')
  expect(html).toMatch(/before<\/p><figure class="rp-att-img".*after/)
  expect(html).not.toMatch(/<script|https?:|undefined/)
  // it began the day before
  expect(html).toMatch(
    /没有完成的任务.*gave up.*\d\d-\d\d \d\d:\d\d – \d\d:\d\d · 24 小时 · 已中止[\s\S]*完成的任务.*fix/,
  )
  const { items } = (await ask('GET', 'report/days?cwd=%2Fcode%2Fa+b&cli=claude')).body as unknown as {
    items: { id: number }[]
  }
  expect(items).toMatchObject([{ date, sessionCount: 1, roundCount: 2, activeMs: 60_000 }])
  expect((await ask('POST', 'report/days/delete', { ids: [items[0]!.id] })).body).toMatchObject({ deleted: 1 })
  expect((await ask('POST', 'report/day-html', { cwd: '/', cliCmd: '', date })).body.ok).toBe(false)
})

test('a package arrives whole or not at all, and anybody may fetch it', async () => {
  const content = Buffer.concat([randomBytes(3_000_000), Buffer.from('\r\n--'), randomBytes(5)])
  const publish = async (fields: Record<string, string>) => {
    const form = new FormData()
    for (const [name, value] of Object.entries(fields)) form.set(name, value)
    form.set('file', new Blob([content]), 'Pelora 安装.exe')
    const answer = await fetch(`${cloud.url}/api/v1/app-versions`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
      body: form,
    })
    return { status: answer.status, body: (await answer.json()) as { downloadUrl: string; id: string } }
  }
  const sha256 = createHash('sha256').update(content).digest('hex')
  const fields = { platform: 'desktop', version: '1.2.3', versionCode: '10203', force: 'false', sha256 }
  expect((await publish({ ...fields, sha256: 'other' })).status).toBe(400)
  const { body } = await publish(fields)
  expect((await publish(fields)).status).toBe(409)
  expect((await ask('GET', 'app-versions/latest?platform=desktop')).body).toMatchObject({
    id: body.id,
    fileSize: content.length,
  })
  expect((await ask('GET', 'app-versions/latest?platform=android')).body).toEqual({})
  const fetched = await fetch(cloud.url + body.downloadUrl)
  expect(Buffer.from(await fetched.arrayBuffer()).equals(content)).toBe(true)
  await ask('DELETE', `app-versions/${body.id}`)
  expect((await fetch(cloud.url + body.downloadUrl)).status).toBe(404)
})

test.each([
  ['0 9 * * *', '2026-03-10T08:59Z', '2026-03-10T09:00Z', 'UTC'],
  ['0 9 * * *', '2026-03-10T09:00Z', '2026-03-11T09:00Z', 'UTC'],
  ['*/20 8-9 * * 1,3', '2026-03-10T08:59Z', '2026-03-11T08:00Z', 'UTC'],
  ['0 0 1 * 5', '2026-03-10T00:00Z', '2026-03-13T00:00Z', 'UTC'],
  ['0 8 * * *', '2026-03-10T00:00Z', '2026-03-11T00:00Z', 'Asia/Shanghai'],
  // the night in which the clocks go forward
  ['0 7 * * *', '2026-03-28T12:00Z', '2026-03-29T05:00Z', 'Europe/Berlin'],
  ['0 0 31 2 *', '2026-03-10T00:00Z', undefined, 'UTC'],
  ['60 9 * * *', '2026-03-10T00:00Z', undefined, 'UTC'],
  ['0 9 * * * *', '2026-03-10T00:00Z', undefined, 'UTC'],
])('%s after %s is %s (%s)', (cron, now, next, timeZone) => {
  expect(nextFireTime(cron, Date.parse(now), timeZone)).toBe(next && Date.parse(next))
})
