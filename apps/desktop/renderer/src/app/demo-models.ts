/*
 * Answers the calls of the models screen from two variables, the list of providers and the id of
 * the active one. The query string decides how they start; activating and reordering change them,
 * and the list is put together afresh from them at each call. The remaining answers are fixed or
 * depend on their arguments and the query alone. Nothing is stored, so calling `demoModels` again
 * starts over.
 */
import {
  CLI_KINDS,
  type CliKind,
  type ProviderListAnswer,
  type ProviderPublicView,
  type ProviderTemplate,
  perAgent,
} from '@kelvaron/shared'
import type { DemoAnswers } from './demo-answers.ts'

/** Name, address, model; the last one has no key. */
const PROVIDERS = [
  ['Quessa网关 · 主力号，团队共用额度', 'https://gateway.quessa.example', 'quessaai/auto'],
  ['Quessa大使 (Morvath) · 长上下文专用', 'https://morvath.quessa.example/apps', 'morvath-coder-2[1M]'],
  ['公司中转 · 仅内网', 'http://10.0.8.4:8080/v1/messages', 'team-default'],
  [
    '华东备用线路（夜间批处理，限速每分钟 20 次）',
    'https://relay-cn-east-2.batch.platform.example.com/compatible',
    'batch-large-2026-06-preview',
  ],
  ['备用线路', 'https://relay.example.com', ''],
] as const

/**
 * Goes round the samples once they run out. The sixth entry (`at` 5) reuses the first sample as
 * `p-6`, with its name cut at the separator and numbered: `Quessa网关 · 6`. A name without the
 * separator is kept whole before the number.
 */
function demoEntries(count: number): ProviderPublicView[] {
  return Array.from({ length: count }, (_, at) => {
    const [name, baseUrl, model] = PROVIDERS[at % PROVIDERS.length] ?? PROVIDERS[0]
    return {
      id: `p-${at + 1}`,
      cli: 'claude',
      name: at < PROVIDERS.length ? name : `${name.split(' · ')[0]} · ${at + 1}`,
      baseUrl,
      model,
      hasKey: model !== '',
      createdAt: '',
      updatedAt: '',
    }
  })
}

const TEMPLATE: ProviderTemplate = {
  key: 'quessa',
  label: 'Quessa网关',
  baseUrl: 'https://gateway.quessa.example',
  model: '',
  apiKeyUrl: 'https://gateway.quessa.example/keys',
  hint: '',
}

const MODELS = ['morvath-coder-2', 'morvath-max-2026-06-preview', 'morvath-mini', 'quessaai/auto', 'team-default']

/** As long as a vendor may take to answer. */
const later = <Value>(value: Value) => new Promise<Value>((resolve) => setTimeout(resolve, 900, value)) as Value

/** The models screen; `?entries=60` fills it, `?bare` is a machine without Node.js, `?found` has something to take over. */
export function demoModels(scene: URLSearchParams): DemoAnswers {
  // `empty` wins over `entries`. Without a value in `?entries=`, or with one that is not a number,
  // the list is empty too, since the default of 5 applies only when the parameter is absent.
  let providers = scene.has('empty') ? [] : demoEntries(Number(scene.get('entries') ?? 5))
  let activeId: string | null = providers[0]?.id ?? null
  // Only `claude` can be active here, as the sample entries are all of that kind; the other agents
  // report `off`.
  const stateOf = (cli: CliKind) =>
    cli === 'claude' && activeId
      ? ({ activeId, status: 'active' } as const)
      : ({ activeId: null, status: 'off' } as const)
  // A function, not a constant, so that it reads the present `providers` and `activeId`. A value
  // built once would go on showing the state before a switch.
  const list = (): ProviderListAnswer => ({
    providers,
    state: perAgent(stateOf),
    live: activeId ? { claude: providers.find(({ id }) => id === activeId)?.baseUrl } : {},
    liveProviderId: perAgent((cli) => (cli === 'claude' ? activeId : null)),
    templates: perAgent(() => [TEMPLATE]),
    obstacles: { kimi: '检测到旧版 ~/.kimi/config.toml：请先升级 Kimi Code CLI，否则切换不生效。' },
    safeStorageAvailable: true,
  })
  const isBare = scene.has('bare')
  return {
    cliProviderList: list,
    // A missing id counts as `null`, which means back to the default of the agent. The state
    // changes at once, so a list asked for during the delay already shows the new choice.
    cliProviderActivate: ({ id = null }) => {
      activeId = id
      // `later` is typed as the plain value but hands over a promise, so callers have to await the
      // answer.
      return later({
        ok: true,
        detail: id ? '已写入配置' : '已恢复官方默认 —— 新打开的终端生效',
        preflight: id ? { ok: true, model: 'quessaai/auto', detail: '', transient: false } : undefined,
      })
    },
    cliProviderReorder: ({ ids }) => {
      // The ids given decide both order and content: an unknown id yields an empty array, which
      // `flatMap` drops, and an entry not named falls out of the list.
      providers = ids.flatMap((id) => providers.find((entry) => entry.id === id) ?? [])
      return { ok: true }
    },
    cliProviderRevealKey: () => ({ ok: true, apiKey: 'mv-0123456789abcdef0123' }),
    cliProviderSave: ({ id }) => ({ ok: true, id: id ?? 'p-new' }),
    // The scheme alone decides the outcome: an `https:` address connects, and others, such as the
    // intranet relay among the samples, show the refused key with its one attempt.
    cliProviderTest: ({ baseUrl }) =>
      later(
        baseUrl.startsWith('https:')
          ? {
              ok: true,
              detail: '连通成功：端点、密钥、模型都可用（842ms）',
              attempts: [],
              models: { url: baseUrl, names: MODELS, count: 18, sample: MODELS, status: 200 },
            }
          : {
              ok: false,
              detail: '端点可达，但密钥被拒（HTTP 401）——检查 key 是否复制完整/是否属于该厂商',
              attempts: [{ method: 'POST', url: `${baseUrl}/v1/messages`, status: 401, ms: 120 }],
            },
      ),
    cliProviderModels: () => later({ ok: true, models: MODELS }),
    cliProviderBalance: () => later({ ok: true, text: '¥ 214.60' }),
    cliProviderScanCcSwitch: () => ({ available: false, code: 'no-db', skipped: [], dismissed: [], candidates: [] }),
    cliProviderScanLocal: () => ({
      candidates: scene.has('found')
        ? [
            {
              cli: 'codex',
              key: 'local|codex',
              name: '内网代理',
              baseUrl: 'http://10.0.8.9/v1',
              model: '',
              hasKey: true,
              aliasCount: 0,
            },
          ]
        : [],
    }),
    cliProviderImportLocal: () => ({ ok: true, created: 1, kept: 0, failed: [] }),
    // `gemini` is missing in either scene, and `codex` only with `?bare`. A Node.js download is
    // offered exactly when npm is not available, so the two fields have to change together.
    cliProviderRuntimes: () => ({
      runtimes: CLI_KINDS.map((cli) => ({
        cli,
        command: cli,
        pkg: cli,
        installCommand: `npm install -g ${cli}`,
        mirrorInstallCommand: `npm install -g ${cli} --registry=https://npm.mirror.example`,
        mirrorConfigCommand: 'npm config set registry https://npm.mirror.example',
        configTarget: `~/.${cli}`,
        installed: cli !== 'gemini' && !(isBare && cli === 'codex'),
      })),
      npmAvailable: !isBare,
      nodeDownload: isBare
        ? {
            url: 'https://node.example/dist/v24.2.0/node-v24.2.0-x64.msi',
            source: 'lts-installer',
            version: 'v24.2.0',
            mirrorUrl: 'https://download.pelora.example/node-v24.2.0-x64.msi',
            mirrorVersion: 'v24.2.0',
          }
        : null,
    }),
  }
}
