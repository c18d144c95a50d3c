import type { CliKind, ProviderListAnswer, ProviderTemplate } from '@kelvaron/shared'
import { VENDOR_HOSTS } from './vendor-hosts.ts'

const at = (vendor: keyof typeof VENDOR_HOSTS, path = '') => `https://${VENDOR_HOSTS[vendor]}${path}`

const KEY_PAGES = {
  deepseek: 'https://platform.deepseek.com/api_keys',
  zhipu: 'https://bigmodel.cn/usercenter/proj-mgmt/apikeys',
  moonshot: 'https://platform.moonshot.cn/console/api-keys',
  bailian: 'https://bailian.console.aliyun.com/?apiKey=1#/api-key',
  anthropic: 'https://console.anthropic.com/settings/keys',
  openai: 'https://platform.openai.com/api-keys',
  google: 'https://aistudio.google.com/app/apikey',
} as const

/** Each customer gets the gateway's addresses with the key, so the user types them. */
const GATEWAY = ''

const TEMPLATES: Readonly<Record<CliKind, readonly ProviderTemplate[]>> = {
  claude: [
    {
      key: 'deepseek',
      label: 'DeepSeek',
      baseUrl: at('deepseek', '/anthropic'),
      model: '',
      apiKeyUrl: KEY_PAGES.deepseek,
      hint: 'Anthropic 兼容端点。模型留空则用端点默认；常用 deepseek-chat',
    },
    {
      key: 'glm',
      label: '智谱 GLM',
      baseUrl: at('zhipu', '/api/anthropic'),
      model: '',
      apiKeyUrl: KEY_PAGES.zhipu,
      hint: 'docs.bigmodel.cn → Claude API 兼容。常用 glm-4.6',
    },
    {
      key: 'kimi',
      label: 'Kimi (Moonshot)',
      baseUrl: at('moonshot', '/anthropic'),
      model: '',
      apiKeyUrl: KEY_PAGES.moonshot,
      hint: 'platform.moonshot.cn → Anthropic 兼容端点',
    },
    {
      key: 'qwen-token-plan',
      label: '千问 Token Plan',
      baseUrl: 'https://token-plan.cn-beijing.maas.aliyuncs.com/apps/anthropic',
      model: '',
      apiKeyUrl: KEY_PAGES.bailian,
      hint: '阿里云百炼 Token Plan → Claude Code 兼容端点（/apps/anthropic）。模型留空用端点默认',
    },
    {
      key: 'quessa-gateway',
      label: 'Quessa网关',
      baseUrl: GATEWAY,
      model: '',
      hint: 'Quessa AI 网关（Anthropic 兼容）。模型按网关支持的填',
    },
    {
      key: 'quessa-morvath',
      label: 'Quessa大使 (Morvath)',
      baseUrl: GATEWAY,
      model: 'claude-opus-5',
      hint: 'Anthropic 兼容端点（/v1/messages 实测通）。模型按网关给你这个 key 开的名字填：claude-opus-5 / deepseek-v4-pro / kimi-k2.7-code 实测可用；智能路由 quessaai/auto 要网关单独开通，没开就 403',
    },
    {
      key: 'claude-official',
      label: 'Claude 官方',
      baseUrl: at('anthropic'),
      model: '',
      apiKeyUrl: KEY_PAGES.anthropic,
      hint: 'Anthropic 官方端点，用官方 key',
    },
    {
      key: 'openai-relay',
      label: 'OpenAI（需中转）',
      baseUrl: '',
      model: '',
      hint: 'OpenAI 没有 Anthropic 兼容端点，填你的中转网关地址',
    },
  ],
  codex: [
    {
      key: 'deepseek',
      label: 'DeepSeek',
      baseUrl: at('deepseek', '/'),
      model: '',
      apiKeyUrl: KEY_PAGES.deepseek,
      hint: 'Responses 协议（wire_api=responses）。api-docs.deepseek.com → Codex 接入',
    },
    {
      key: 'glm',
      label: '智谱 GLM',
      baseUrl: at('zhipu', '/api/v1'),
      model: '',
      apiKeyUrl: KEY_PAGES.zhipu,
      hint: '注意是 responses 专用 /api/v1，不是 /api/paas/v4',
    },
    {
      key: 'kimi',
      label: 'Kimi (Moonshot)',
      baseUrl: at('moonshot', '/v1'),
      model: '',
      apiKeyUrl: KEY_PAGES.moonshot,
      hint: 'Kimi 官方声明原生支持 Responses',
    },
    {
      key: 'quessa-morvath',
      label: 'Quessa大使 (Morvath)',
      baseUrl: GATEWAY,
      model: 'kimi-k2.7-code',
      hint: 'Responses 协议（wire_api=responses），/v1/responses 实测通。模型：kimi-k2.7-code / deepseek-v4-pro / claude-opus-5 实测可用',
    },
    {
      key: 'openai-official',
      label: 'OpenAI 官方',
      baseUrl: at('openai', '/v1'),
      model: '',
      apiKeyUrl: KEY_PAGES.openai,
      hint: '官方 Responses 端点，用 OpenAI 的 key',
    },
    {
      key: 'claude-relay',
      label: 'Claude（需中转）',
      baseUrl: '',
      model: '',
      hint: 'Anthropic 没有 Responses 端点，填你的中转网关地址',
    },
  ],
  gemini: [
    {
      key: 'google-official',
      label: 'Google 官方',
      baseUrl: '',
      model: '',
      apiKeyUrl: KEY_PAGES.google,
      hint: '留空 = 用 Google 官方端点（走 Google 登录或 GEMINI_API_KEY）',
    },
    {
      key: 'custom',
      label: '其它中转（Gemini 协议）',
      baseUrl: '',
      model: '',
      hint: 'Gemini CLI 官方只认 Gemini 协议端点，deepseek/GLM/kimi 需经中转（LiteLLM / AIHubMix 等）',
    },
  ],
  kimi: [
    {
      key: 'deepseek',
      label: 'DeepSeek',
      baseUrl: at('deepseek', '/v1'),
      model: '',
      kimiType: 'openai',
      apiKeyUrl: KEY_PAGES.deepseek,
      hint: 'type=openai（自动处理 reasoning_content）。模型名必填',
    },
    {
      key: 'glm',
      label: '智谱 GLM',
      baseUrl: at('zhipu', '/api/paas/v4'),
      model: '',
      kimiType: 'openai',
      apiKeyUrl: KEY_PAGES.zhipu,
      hint: '按量端点（Coding Plan 白名单不含 kimi CLI，避免 ToS 风险）。模型名必填',
    },
    {
      key: 'moonshot',
      label: 'Moonshot 开放平台',
      baseUrl: at('moonshot', '/v1'),
      model: '',
      kimiType: 'kimi',
      apiKeyUrl: KEY_PAGES.moonshot,
      hint: `开放平台 key，与 Kimi Code 会员（${VENDOR_HOSTS.kimiCoding}/coding）不通用。模型名必填`,
    },
    {
      key: 'quessa-morvath',
      label: 'Quessa大使 (Morvath)',
      baseUrl: GATEWAY,
      model: 'kimi-k2.7-code',
      kimiType: 'openai',
      hint: 'OpenAI 兼容 /chat/completions（实测通）。模型名必填；deepseek-v4-pro / claude-opus-5 也实测可用',
    },
    {
      key: 'claude-official',
      label: 'Claude 官方',
      baseUrl: at('anthropic'),
      model: '',
      kimiType: 'anthropic',
      apiKeyUrl: KEY_PAGES.anthropic,
      hint: 'anthropic 类型。模型名必填',
    },
  ],
}

/** Vendors from which a new provider entry can start. The gateway's page for keys belongs to the deployment. */
export function providerTemplates(gatewayKeyPage = ''): ProviderListAnswer['templates'] {
  const complete = (row: ProviderTemplate) =>
    gatewayKeyPage !== '' && row.key.startsWith('quessa-') ? { ...row, apiKeyUrl: gatewayKeyPage } : row
  const { claude, codex, gemini, kimi } = TEMPLATES
  return {
    claude: claude.map(complete),
    codex: codex.map(complete),
    gemini: gemini.map(complete),
    kimi: kimi.map(complete),
  }
}

/** Where the vendors' keys are made. */
export function keyPagesOf(templates: ProviderListAnswer['templates']): ReadonlySet<string> {
  const links = Object.values(templates).flatMap((rows) => rows.map(({ apiKeyUrl = '' }) => apiKeyUrl))
  return new Set(links.filter((link) => link.startsWith('https://')))
}
