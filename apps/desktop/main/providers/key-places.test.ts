import type * as Files from 'node:fs'
import { parse } from 'dotenv'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { addProvider, openTestHome, switchProvider, type TestHome } from './home.test-support.ts'
import type { Providers } from './open-providers.ts'

// nothing here outlives the power, and waiting for the disk takes long
vi.mock('node:fs', async (original) => ({ ...(await original<typeof Files>()), fsyncSync: () => undefined }))

let home: TestHome
let providers: Providers
beforeEach(async () => {
  ;({ home, providers } = await openTestHome())
})
afterEach(() => home.remove())

type Variables = Record<string, string>
interface Case {
  readonly cli: 'claude' | 'gemini'
  readonly file: string
  readonly address: string
  readonly key: string
  /** In what else the agent finds a key. */
  readonly others: readonly string[]
  readonly own: Variables
  read(text: string): Variables
  write(variables: Variables): string
}

const CASES: readonly Case[] = [
  {
    cli: 'claude',
    file: '.claude/settings.json',
    address: 'ANTHROPIC_BASE_URL',
    key: 'ANTHROPIC_AUTH_TOKEN',
    others: ['ANTHROPIC_API_KEY', 'ANTHROPIC_CUSTOM_HEADERS'],
    own: { ANTHROPIC_API_KEY: 'sk-own', ANTHROPIC_CUSTOM_HEADERS: 'x: sk-own', ANTHROPIC_MODEL: 'own' },
    read: (text) => JSON.parse(text).env ?? {},
    write: (env) => JSON.stringify({ env }),
  },
  {
    cli: 'gemini',
    file: '.gemini/.env',
    address: 'GOOGLE_GEMINI_BASE_URL',
    key: 'GEMINI_API_KEY',
    others: ['GOOGLE_API_KEY'],
    own: { GEMINI_API_KEY: 'sk-own', GOOGLE_API_KEY: 'sk-own', GEMINI_MODEL: 'own' },
    read: parse,
    write: (env) =>
      Object.entries(env)
        .map((pair) => `${pair.join('=')}\n`)
        .join(''),
  },
]

/** The user and another tool, in any order. */
const STEPS = ['a', 'b', 'back', 'tool writes its address', 'tool writes its address and key', 'tool goes'] as const

test.each([...CASES, { ...CASES[0]!, own: {} }])(
  '$cli with $own: whoever writes what in between, each key stays with its address',
  async (agent) => {
    const { cli, file, address, key, others, own, read, write } = agent
    const [a, b] = ['a', 'b'].map((name) =>
      addProvider(providers, cli, { name, baseUrl: `https://${name}.test`, apiKeyPlain: `sk-${name}`, model: name }),
    )
    const say = (id: string | null) => switchProvider(providers, id, { cli })
    const variables = () => read(home.read(file))
    const change = (changed: Variables) => home.write(file, write({ ...variables(), ...changed }))
    const steps: Record<(typeof STEPS)[number], () => unknown> = {
      a: () => say(a!),
      b: () => say(b!),
      back: () => say(null),
      'tool writes its address': () => change({ [address]: 'https://tool.test' }),
      'tool writes its address and key': () => change({ [address]: 'https://tool.test', [key]: 'sk-tool' }),
      'tool goes': () => {
        const left = Object.entries(variables()).filter(([name, value]) => name !== address && value !== 'sk-tool')
        home.write(file, write(Object.fromEntries(left)))
      },
    }

    for (const [second, third] of STEPS.flatMap((one) => STEPS.map((other) => [one, other] as const))) {
      for (const last of ['a', 'b', 'back'] as const) {
        home.write(file, write(own))
        const order = ['a', second, third, last] as const
        for (const step of order) {
          // what stands there before a switch is the user's, whoever has written it
          if (!step.startsWith('tool') || providers.store.readWriteState(cli)) await steps[step]()
        }

        const now = variables()
        const owner = /\/\/(\w+)\./.exec(now[address] ?? '')?.[1] ?? 'own'
        const keys = [key, ...others].flatMap((name) => /sk-\w+/.exec(now[name] ?? '') ?? [])
        expect(
          keys.filter((found) => found !== `sk-${owner}`),
          order.join(', '),
        ).toEqual([])
        steps['tool goes']()
        await say(null)
        expect(variables(), order.join(', ')).toEqual(own)
      }
    }
  },
)
