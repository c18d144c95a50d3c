import type { AgentFacts } from './agent.ts'

export const codex = {
  key: 'codex',
  label: 'Codex',
  color: '#4ade80',
  commands: [
    { cmd: 'codex', desc: '启动交互会话' },
    { cmd: 'codex exec "任务描述"', desc: '非交互执行单个任务', oneAnswer: true },
  ],
  quickCommands: [
    { cmd: '/init', desc: '建配置' },
    { cmd: '/model', desc: '切模型' },
    { cmd: '/review', desc: '审代码' },
    { cmd: '/diff', desc: '看改动' },
    { cmd: '/status', desc: '看状态' },
    { cmd: '/plan', desc: '计划模式' },
    { cmd: '/mcp', desc: '看 MCP' },
    { cmd: '/quit', desc: '退出' },
  ],
  providers: { configTarget: '~/.codex/config.toml' },
} as const satisfies AgentFacts
