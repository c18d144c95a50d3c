import type { AgentFacts } from './agent.ts'

export const codex = {
  key: 'codex',
  label: 'Codex',
  color: '#4ade80',
  commands: [
    { cmd: 'codex', desc: '启动交互会话' },
    { cmd: 'codex exec "任务描述"', desc: '非交互执行单个任务', oneAnswer: true },
  ],
  quickCommands: ['/init', '/model', '/review', '/diff', '/status', '/plan', '/mcp', '/quit'],
  providers: { configTarget: '~/.codex/config.toml' },
} as const satisfies AgentFacts
