import type { AgentFacts } from './agent.ts'

export const gemini = {
  key: 'gemini',
  label: 'Gemini',
  color: '#c084fc',
  commands: [
    { cmd: 'gemini', desc: '启动交互会话' },
    { cmd: 'gemini -p "提示词"', desc: '单次非交互输出' },
  ],
  quickCommands: ['/clear', '/compress', '/memory show', '/stats', '/tools', '/mcp', '/resume', '/quit'],
  providers: { configTarget: '~/.gemini/.env + settings.json' },
} as const satisfies AgentFacts
