import type { ProviderTemplate } from '@kelvaron/shared'
import { at, GATEWAY, KEY_PAGES } from '../config/vendors.ts'

/** Vendors that speak what this agent speaks. */
export const templates: readonly ProviderTemplate[] = [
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
]
