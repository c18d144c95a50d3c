import { expect, test } from 'vitest'
import { addProvider, openTestHome } from './home.test-support.ts'

const FILE = '.claude/settings.json'

test('“back to official” takes nothing of the user’s, however often it is tapped', async () => {
  const { home, providers } = await openTestHome()
  try {
    const apply = (id: string) => providers.phoneHandlers['provider:apply']({ id, cli: 'claude' })

    const keyOnly = '{"env": {"ANTHROPIC_API_KEY": "sk-own"}}'
    const ownGateway = '{"env": {"ANTHROPIC_API_KEY": "sk-own", "ANTHROPIC_BASE_URL": "https://own.test"}}'
    for (const own of [keyOnly, ownGateway]) {
      home.write(FILE, own)
      expect(await apply('')).toMatchObject({ ok: true, detail: '当前没有激活的供应商' })
      expect(home.read(FILE)).toBe(own)
      await apply(addProvider(providers, 'claude'))
      expect(home.read(FILE)).toContain('sk-deep')
      await apply('')
      await apply('')
      expect(home.read(FILE)).toBe(own)
      await Promise.all([apply(addProvider(providers, 'claude')), apply('')])
      expect(home.read(FILE)).toBe(own)
    }
  } finally {
    home.remove()
  }
})

test('the phone learns no key that stands in an address', async () => {
  const { home, providers } = await openTestHome()
  try {
    addProvider(providers, 'claude', { baseUrl: 'https://me:pass@deep.test/v1?key=sk-deep' })
    expect(providers.phoneHandlers['provider:list']({})).toMatchObject({
      providers: [{ baseUrl: 'https://deep.test/v1', hasKey: true }],
    })
  } finally {
    home.remove()
  }
})
