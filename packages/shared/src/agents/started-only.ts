import type { AgentFacts } from './agent.ts'

/** Pelora starts these and knows no more of them. */
export const qoder = {
  key: 'qoder',
  label: 'Qoder CLI',
  color: '#fb923c',
  commands: [{ cmd: 'qoder', desc: '启动交互会话' }],
  quickCommands: ['/clear', '/review', '/resume', '/quest', '/help'],
} as const satisfies AgentFacts

export const opencode = {
  key: 'opencode',
  label: 'OpenCode',
  color: '#22d3ee',
  commands: [
    { cmd: 'opencode', desc: '启动交互会话' },
    { cmd: 'opencode run "任务描述"', desc: '非交互执行单个任务', oneAnswer: true },
  ],
  quickCommands: ['/init', '/new', '/sessions', '/models', '/undo', '/redo', '/share', '/exit'],
} as const satisfies AgentFacts
