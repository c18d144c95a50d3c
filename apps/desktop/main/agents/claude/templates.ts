import type { ProviderTemplate } from '@kelvaron/shared'
import { at, GATEWAY, KEY_PAGES } from '../config/vendors.ts'

/** Vendors that speak what this agent speaks. */
export const templates: readonly ProviderTemplate[] = [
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
]
