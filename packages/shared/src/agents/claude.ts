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
  quickCommands: [
    { cmd: '/clear', desc: '清空对话' },
    { cmd: '/compact', desc: '压缩历史' },
    { cmd: '/resume', desc: '恢复会话' },
    { cmd: '/model', desc: '切模型' },
    { cmd: '/init', desc: '建配置' },
    { cmd: '/cost', desc: '看花费' },
    { cmd: '/review', desc: '审代码' },
    { cmd: '/exit', desc: '退出' },
  ],
  providers: {
    configTarget: '~/.claude/settings.json（env 段）',
    perTerminal: true,
    tiers: true,
    clearsForeign: true,
  },
} as const satisfies AgentFacts
