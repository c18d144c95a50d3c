import type { ProviderTemplate } from '@kelvaron/shared'
import { KEY_PAGES } from '../config/vendors.ts'

/** Vendors that speak what this agent speaks. */
export const templates: readonly ProviderTemplate[] = [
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
]
