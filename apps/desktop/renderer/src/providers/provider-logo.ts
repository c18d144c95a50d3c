/** Names and addresses that tell whose model it is; the first row that fits counts. */
const VENDORS = [
  { kind: 'deepseek', words: ['deepseek'], color: '#4D6BFE' },
  { kind: 'kimi', words: ['kimi', 'moonshot'], color: '#111827' },
  { kind: 'qwen', words: ['qwen', '千问', '通义', 'dashscope', 'aliyun'], color: '#6B4EFF', letter: '千' },
  { kind: 'glm', words: ['glm', '智谱', 'bigmodel', 'zhipu'], color: '#2F6BFF', letter: '智' },
  { kind: 'claude', words: ['claude', 'anthropic'], color: '#D97757' },
  { kind: 'gemini', words: ['gemini', 'google', 'generativelanguage'], color: '#4285F4' },
  { kind: 'openai', words: ['openai', 'chatgpt'], color: '#0F172A', letter: 'O' },
  { kind: 'siliconflow', words: ['siliconflow', '硅基流动'], color: '#10B981', letter: 'S' },
  { kind: 'openrouter', words: ['openrouter'], color: '#6366F1', letter: 'R' },
] as const

export interface LogoMark {
  /** Missing for whoever we don't know. */
  readonly kind?: (typeof VENDORS)[number]['kind']
  readonly color?: string
  /** Missing where there is a drawing. */
  readonly letter?: string
}

export function logoMarkOf(name: string, baseUrl: string): LogoMark {
  const text = `${name} ${baseUrl}`.toLowerCase()
  return VENDORS.find(({ words }) => words.some((word) => text.includes(word))) ?? { letter: logoLetter(name) }
}

/** The first letter, digit or Chinese character; signs and emoji only where there is nothing else. */
export function logoLetter(name: string): string {
  const signs = [...name.trim()]
  return (signs.find((sign) => /[A-Za-z0-9\u4E00-\u9FFF]/.test(sign)) ?? signs[0] ?? '?').replace(/^[a-z]$/, (letter) =>
    letter.toUpperCase(),
  )
}
