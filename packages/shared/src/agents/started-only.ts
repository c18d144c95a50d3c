import type { AgentFacts } from './agent.ts'

/** Pelora starts these and knows no more of them. */
export const qoder = {
  key: 'qoder',
  label: 'Qoder CLI',
  color: '#fb923c',
  commands: [{ cmd: 'qoder', desc: '启动交互会话' }],
  quickCommands: [
    { cmd: '/clear', desc: '清空对话' },
    { cmd: '/review', desc: '审代码' },
    { cmd: '/resume', desc: '恢复会话' },
    { cmd: '/quest', desc: '看任务' },
    { cmd: '/help', desc: '帮助' },
  ],
} as const satisfies AgentFacts

export const opencode = {
  key: 'opencode',
  label: 'OpenCode',
  color: '#22d3ee',
  commands: [
    { cmd: 'opencode', desc: '启动交互会话' },
    { cmd: 'opencode run "任务描述"', desc: '非交互执行单个任务', oneAnswer: true },
  ],
  quickCommands: [
    { cmd: '/init', desc: '建配置' },
    { cmd: '/new', desc: '新会话' },
    { cmd: '/sessions', desc: '会话列表' },
    { cmd: '/models', desc: '切模型' },
    { cmd: '/undo', desc: '撤销' },
    { cmd: '/redo', desc: '重做' },
    { cmd: '/share', desc: '分享会话' },
    { cmd: '/exit', desc: '退出' },
  ],
} as const satisfies AgentFacts
