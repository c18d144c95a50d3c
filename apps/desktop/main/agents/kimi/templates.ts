import type { ProviderTemplate } from '@kelvaron/shared'
import { at, GATEWAY, KEY_PAGES, VENDOR_HOSTS } from '../config/vendors.ts'

/** Vendors that speak what this agent speaks. */
export const templates: readonly ProviderTemplate[] = [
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
]
