import { createServer, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { presetList } from './preset-api.ts'

let server: Server

// a start waits for a second, which is no time on a busy machine
beforeEach(() => void vi.spyOn(AbortSignal, 'timeout').mockReturnValue(new AbortController().signal))
afterEach(() => {
  vi.restoreAllMocks()
  server.close()
})

async function ask(answer: RequestListener): Promise<unknown> {
  server = createServer(answer)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return presetList({ getCloudApiBase: () => base, getEffectiveToken: () => 'mine' })
}

test('the presets are asked for in the user’s name', async () => {
  const asked: unknown[] = []
  const answer = ask((request, response) => {
    asked.push(request.url, request.headers.authorization)
    response.end(JSON.stringify({ groups: [{ id: 'a', name: 'A' }, { id: 'b' }, null] }))
  })
  expect(await answer).toEqual([
    { id: 'a', name: 'A' },
    { id: 'b', name: '' },
  ])
  expect(asked).toEqual(['/api/v1/presets', 'Bearer mine'])
})

test.each([
  ['an error', 500, '{"groups":[]}'],
  ['no JSON', 200, '<html>'],
])('%s counts as no answer', async (_name, status, body) => {
  expect(await ask((_request, response) => response.writeHead(status).end(body))).toBeUndefined()
})
