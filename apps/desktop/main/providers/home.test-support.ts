import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setImmediate as settled } from 'node:timers/promises'
import { type CliKind, type ProviderInput, providerInput, read } from '@kelvaron/shared'
import { vi } from 'vitest'
import type { SettingsReader } from '../agents/config/agent-settings.ts'
import { openProviders, type Providers } from './open-providers.ts'

/** For tests: a home folder of their own, with the provider services over it, and a quiet console until its end. */
export async function openTestHome(): Promise<{ home: TestHome; providers: Providers }> {
  vi.spyOn(console, 'log').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  const home = new TestHome()
  return { home, providers: await home.open() }
}

export class TestHome {
  readonly folder = mkdtempSync(join(tmpdir(), 'providers-'))
  secretsAvailable = true
  /** Another user or machine can't open what this one has protected. */
  user = 'ann'
  readonly environment: Record<string, string | undefined> = {}
  /** What the user chooses in the next file dialog; empty cancels it. */
  chosenFile = ''
  readonly opened: string[] = []
  /** Agents that run now. */
  readers: readonly SettingsReader[] = []

  async open(): Promise<Providers> {
    const providers = await openProviders({
      home: this.folder,
      dataFolder: this.path('data'),
      environment: this.environment,
      readEnv: (names) => names.map((name) => this.environment[name]).find(Boolean),
      settingsReaders: async () => [...this.readers],
      host: {
        openExternal: async (url) => void this.opened.push(url),
        dialogs: {
          openFolder: async () => '',
          openFile: async () => this.chosenFile,
          saveFile: async () => this.chosenFile,
          error: async () => {},
        },
        secrets: {
          available: () => this.secretsAvailable,
          protect: async (text) => `${this.user}:${text}`,
          unprotect: async (data) => {
            if (!data.startsWith(`${this.user}:`)) throw new Error('not yours')
            return data.slice(this.user.length + 1)
          },
        },
      },
    })
    await settled()
    return providers
  }

  path(name: string): string {
    return join(this.folder, name)
  }

  write(name: string, text: string): void {
    mkdirSync(dirname(this.path(name)), { recursive: true })
    writeFileSync(this.path(name), text)
  }

  read(name: string): string {
    return readFileSync(this.path(name), 'utf8')
  }

  remove(): void {
    vi.restoreAllMocks()
    rmSync(this.folder, { recursive: true, force: true })
  }
}

/** Each agent's file that gets the key. */
export const FILES = {
  claude: '.claude/settings.json',
  codex: '.codex/config.toml',
  gemini: '.gemini/.env',
  kimi: '.kimi-code/config.toml',
} as const satisfies Record<CliKind, string>

/** Saves an entry and answers its id. */
export function addProvider({ store }: Providers, cli: CliKind, fields: Partial<ProviderInput> = {}): string {
  const input = { cli, name: 'Deep', baseUrl: 'https://deep.test/v1', apiKeyPlain: 'sk-deep', ...fields }
  const result = store.providerUpsert(read(providerInput, input)!)
  if (!result.ok) throw new Error(result.error)
  return result.entry.id
}

type Switch = Providers['providerSwitch']['applyProvider']

/** Switches a provider on or off, with what follows by itself. */
export async function switchProvider(
  { providerSwitch }: Pick<Providers, 'providerSwitch'>,
  ...args: Parameters<Switch>
): ReturnType<Switch> {
  const result = await providerSwitch.applyProvider(...args)
  await settled()
  return result
}
