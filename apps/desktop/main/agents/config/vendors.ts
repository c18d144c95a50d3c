/** The vendors' public hosts, in the order in which an address is compared with them. */
export const VENDOR_HOSTS = {
  deepseek: 'api.deepseek.com',
  zhipu: 'open.bigmodel.cn',
  moonshot: 'api.moonshot.cn',
  kimiCoding: 'api.kimi.com',
  dashscope: 'dashscope.aliyuncs.com',
  anthropic: 'api.anthropic.com',
  openai: 'api.openai.com',
  stepfun: 'api.stepfun.com',
  google: 'generativelanguage.googleapis.com',
  codeAssist: 'cloudcode-pa.googleapis.com',
} as const

/** Has balances of its own kind. */
export const OPENROUTER_DOMAIN = 'openrouter.ai'

const VENDOR_LABELS: Readonly<Record<keyof typeof VENDOR_HOSTS, string>> = {
  deepseek: 'DeepSeek',
  zhipu: '智谱 GLM',
  moonshot: 'Kimi',
  kimiCoding: 'Kimi',
  dashscope: '千问',
  anthropic: 'Claude 官方',
  openai: 'OpenAI 官方',
  stepfun: '阶跃星辰',
  google: 'Google 官方',
  codeAssist: 'Google 官方',
}

/** The vendor's name where the host is known, else the host itself. */
export function vendorOf(host: string): string {
  const vendor = Object.entries(VENDOR_HOSTS).find(([, known]) => known === host.toLowerCase())
  return vendor ? VENDOR_LABELS[vendor[0] as keyof typeof VENDOR_HOSTS] : host
}

export const at = (vendor: keyof typeof VENDOR_HOSTS, path = '') => `https://${VENDOR_HOSTS[vendor]}${path}`

/** Where the vendors' keys are made. */
export const KEY_PAGES = {
  deepseek: 'https://platform.deepseek.com/api_keys',
  zhipu: 'https://bigmodel.cn/usercenter/proj-mgmt/apikeys',
  moonshot: 'https://platform.moonshot.cn/console/api-keys',
  bailian: 'https://bailian.console.aliyun.com/?apiKey=1#/api-key',
  anthropic: 'https://console.anthropic.com/settings/keys',
  openai: 'https://platform.openai.com/api-keys',
  google: 'https://aistudio.google.com/app/apikey',
} as const

/** Each customer gets the gateway's addresses with the key, so the user types them. */
export const GATEWAY = ''
