import { createHash } from 'node:crypto'
import { basename } from 'node:path'
import type { CliKind } from '@kelvaron/shared'

/** A key that opens nothing: the scripted model takes any. */
const KEY = 'sk-ant-dummy-key-for-the-local-server-0000000000'

export interface HomeOptions {
  /** The model server's address. */
  readonly modelUrl: string
  /** Folders for which the question of trust is answered. */
  readonly trusted: readonly string[]
  /** Without settings, as far as it starts without an account. */
  readonly isNewUser?: boolean
  /** Speaks Chinese, if it can. */
  readonly isInChinese?: boolean
}

/** What must be known of a real agent to start and use it here, without an account and without the internet. */
export interface RealAgent {
  /** Files of its home, so that it is ready for work. */
  settings(options: HomeOptions): Readonly<Record<string, string>>
  environment(modelUrl: string): Readonly<Record<string, string>>
  readonly commands: {
    readonly usual: string
    /** It asks before it runs a command. */
    readonly asking: string
    /** Its model may let the user choose. */
    readonly choosing: string
    /** Stands before the first message. */
    readonly telling: string
  }
  /** Takes a prompt: some draw their box before. */
  readonly ready: RegExp
  /** Slash commands that open something. */
  readonly panels: readonly string[]
  /** Of the model server's address, where the agent doesn't add it itself. */
  readonly basePath?: string
  /** Starts it with its last conversation. */
  readonly continuing: string
  /** Its files that say which provider it uses, and the key that the user has for his own. */
  readonly providerFiles: readonly string[]
  readonly ownKey: string
  /** Files in which the user may keep that key, while his shell has the address. */
  readonly keyFiles?: Readonly<Record<string, string>>
  /** Its question about a new folder, and the keys that say yes. */
  readonly trust: { readonly question: RegExp; readonly yes: readonly string[] }
  /** The key that allows a command once. */
  readonly allowing: string
  /** A question with its answers that reads like the agent's own for a permission. */
  readonly likePermission: string
}

const eachOf = <Value>(folders: readonly string[], value: Value) =>
  Object.fromEntries(folders.map((folder) => [folder, value]))

const DOWN = '\x1b[B'

export const REAL_AGENTS: Readonly<Partial<Record<CliKind, RealAgent>>> = {
  claude: {
    settings: ({ trusted }) => ({
      '.claude.json': JSON.stringify({
        hasCompletedOnboarding: true,
        lastOnboardingVersion: '99.0.0',
        theme: 'dark',
        autoUpdates: false,
        customApiKeyResponses: { approved: [KEY.slice(-20)], rejected: [] },
        projects: eachOf(trusted, {
          hasTrustDialogAccepted: true,
          hasCompletedProjectOnboarding: true,
          projectOnboardingSeenCount: 4,
        }),
      }),
    }),
    environment: (modelUrl) => ({
      ANTHROPIC_BASE_URL: modelUrl,
      ANTHROPIC_API_KEY: KEY,
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      DISABLE_AUTOUPDATER: '1',
    }),
    commands: { usual: 'claude', asking: 'claude --permission-mode manual', choosing: 'claude', telling: 'claude' },
    ready: /^❯\s*$/m,
    panels: ['/model', '/status', '/cost', '/help', '/config', '/theme', '/resume'],
    continuing: 'claude -c',
    providerFiles: ['.claude/settings.json'],
    ownKey: KEY,
    keyFiles: { '.claude/settings.json': JSON.stringify({ env: { ANTHROPIC_API_KEY: KEY } }) },
    trust: { question: /❯ No, exit/, yes: [DOWN, '\r'] },
    allowing: '1',
    likePermission: 'Do you want to proceed with this? Yes/No',
  },
  codex: {
    settings: ({ modelUrl, trusted }) => ({
      '.codex/config.toml': [
        'model = "gpt-5"',
        'model_provider = "local"',
        'check_for_update_on_startup = false',
        '[model_providers.local]',
        'name = "local"',
        `base_url = "${modelUrl}/v1"`,
        'wire_api = "responses"',
        '[analytics]',
        'enabled = false',
        ...trusted.flatMap((folder) => [`[projects."${folder}"]`, 'trust_level = "trusted"']),
        '',
      ].join('\n'),
    }),
    environment: () => ({}),
    commands: {
      usual: 'codex --no-daemon',
      asking: 'codex --no-daemon',
      choosing: 'codex --no-daemon --enable default_mode_request_user_input',
      telling: 'codex',
    },
    ready: /gpt-\S+ default/i,
    panels: ['/model', '/status', '/diff', '/mcp', '/permissions'],
    basePath: '/v1',
    continuing: 'codex resume --last',
    providerFiles: ['.codex/config.toml'],
    ownKey: '',
    trust: { question: /Trust this folder\?/, yes: ['\r'] },
    allowing: 'y',
    likePermission: 'Would you like to delete the old data? Yes, proceed/No',
  },
  gemini: {
    settings: ({ trusted, isNewUser }) => ({
      '.gemini/settings.json': isNewUser
        ? '{}'
        : JSON.stringify({
            security: { auth: { selectedType: 'gemini-api-key' }, folderTrust: { enabled: true } },
            privacy: { usageStatisticsEnabled: false },
            general: { enableAutoUpdate: false, disableAutoUpdate: true },
            telemetry: { enabled: false },
          }),
      '.gemini/trustedFolders.json': JSON.stringify(eachOf(trusted, 'TRUST_FOLDER')),
    }),
    environment: (modelUrl) => ({ GEMINI_API_KEY: 'dummy', GOOGLE_GEMINI_BASE_URL: modelUrl }),
    commands: { usual: 'gemini', asking: 'gemini', choosing: 'gemini', telling: 'gemini -i' },
    ready: /Type your message/,
    panels: ['/model', '/theme', '/stats', '/tools', '/mcp', '/resume'],
    continuing: 'gemini --resume latest',
    providerFiles: ['.gemini/.env', '.gemini/settings.json'],
    ownKey: 'dummy',
    keyFiles: { '.gemini/.env': 'GEMINI_API_KEY=dummy\n' },
    trust: { question: /Do you trust the files in this folder\?/, yes: ['\r'] },
    allowing: '1',
    likePermission: 'Apply this change? Allow once/Allow for this session',
  },
  kimi: {
    settings: ({ modelUrl, trusted, isNewUser, isInChinese }) => ({
      ...(isInChinese && { '.kimi-code/tui.toml': 'language = "zh"\n' }),
      '.kimi-code/config.toml': isNewUser
        ? ''
        : [
            'default_model = "local/k3"',
            '[providers.local]',
            'type = "anthropic"',
            `base_url = "${modelUrl}"`,
            'api_key = "dummy"',
            '[models."local/k3"]',
            'provider = "local"',
            'model = "k3"',
            'max_context_size = 131072',
            '',
          ].join('\n'),
      ...Object.fromEntries(
        trusted.map((root) => [
          `.kimi-code/workspace-trust/wd_${basename(root)}_${createHash('sha256').update(root).digest('hex').slice(0, 12)}`,
          JSON.stringify({ root, trustedAt: Date.now() }),
        ]),
      ),
    }),
    environment: () => ({ KIMI_CODE_NO_AUTO_UPDATE: '1' }),
    commands: { usual: 'kimi', asking: 'kimi', choosing: 'kimi', telling: 'kimi -p' },
    ready: /^ │ >/m,
    panels: ['/model', '/permission', '/theme', '/help', '/sessions', '/login'],
    continuing: 'kimi --continue',
    providerFiles: ['.kimi-code/config.toml'],
    ownKey: 'dummy',
    trust: { question: /Trust this (?:folder|project)\?|信任这个工作区？/, yes: ['\r'] },
    allowing: '1',
    likePermission: 'Run this command? Approve once/Approve for this session',
  },
}
