import type { AgentFacts } from './agent.ts'

export const claude = {
  key: 'claude',
  label: 'Claude Code',
  shortLabel: 'Claude',
  color: '#60a5fa',
  commands: [
    { cmd: 'claude', desc: '启动新会话' },
    { cmd: 'claude -c', desc: '继续上次会话' },
    { cmd: 'claude -p "提示词"', desc: '单次非交互输出', oneAnswer: true },
  ],
  quickCommands: ['/clear', '/compact', '/resume', '/model', '/init', '/cost', '/review', '/exit'],
  providers: {
    configTarget: '~/.claude/settings.json（env 段）',
    perTerminal: true,
    tiers: true,
    clearsForeign: true,
  },
} as const satisfies AgentFacts
