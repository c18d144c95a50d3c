import type { AgentFacts } from './agent.ts'

export const kimi = {
  key: 'kimi',
  label: 'Kimi Code',
  shortLabel: 'Kimi',
  color: '#f472b6',
  commands: [
    { cmd: 'kimi', desc: '启动交互会话' },
    { cmd: 'kimi --yolo', desc: 'YOLO 模式（跳过审批，仅限可信目录）' },
  ],
  quickCommands: [
    { cmd: '/init', desc: '建配置' },
    { cmd: '/compact', desc: '压缩历史' },
    { cmd: '/plan', desc: '计划模式' },
    { cmd: '/model', desc: '切模型' },
    { cmd: '/sessions', desc: '会话列表' },
    { cmd: '/login', desc: '登录' },
    { cmd: '/quit', desc: '退出' },
    { cmd: '/help', desc: '帮助' },
  ],
  providers: {
    configTarget: '~/.kimi-code/config.toml',
    protocols: [
      { value: 'openai', label: 'openai（DeepSeek/GLM 等）' },
      { value: 'anthropic', label: 'anthropic' },
      { value: 'kimi', label: 'kimi（Moonshot 平台）' },
    ],
  },
} as const satisfies AgentFacts
