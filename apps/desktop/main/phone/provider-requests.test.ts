import { expect, test } from 'vitest'
import { addProvider, openTestHome } from '../providers/home.test-support.ts'
import type { BridgeClient } from '../relay/bridge-client.ts'
import { type PhoneRequestDeps, serveRequests } from './bridge-dispatch.ts'

const FILE = '.claude/settings.json'

test('“back to official” takes nothing of the user’s, however often it is tapped', async () => {
  const { home, providers } = await openTestHome()
  try {
    const answers = new Map<string, (request: object) => unknown>()
    const relay = { onRequest: (method: string, _reader: unknown, answer: never) => void answers.set(method, answer) }
    const deps: Partial<PhoneRequestDeps> = { providers }
    serveRequests(relay as Pick<BridgeClient, 'onRequest'>, deps as PhoneRequestDeps)
    const apply = (id: string) => answers.get('provider:apply')?.({ id, cli: 'claude' })

    const keyOnly = '{"env": {"ANTHROPIC_API_KEY": "sk-own"}}'
    const ownGateway = '{"env": {"ANTHROPIC_API_KEY": "sk-own", "ANTHROPIC_BASE_URL": "https://own.test"}}'
    for (const own of [keyOnly, ownGateway]) {
      home.write(FILE, own)
      expect(apply('')).toMatchObject({ ok: true, detail: '当前没有激活的供应商' })
      expect(home.read(FILE)).toBe(own)
      apply(addProvider(providers, 'claude'))
      expect(home.read(FILE)).toContain('sk-deep')
      apply('')
      apply('')
      expect(home.read(FILE)).toBe(own)
    }
  } finally {
    home.remove()
  }
})
