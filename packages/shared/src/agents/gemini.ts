import type { AgentFacts } from './agent.ts'

export const gemini = {
  key: 'gemini',
  label: 'Gemini',
  color: '#c084fc',
  commands: [
    { cmd: 'gemini', desc: '启动交互会话' },
    { cmd: 'gemini -p "提示词"', desc: '单次非交互输出', oneAnswer: true },
  ],
  quickCommands: [
    { cmd: '/clear', desc: '清空对话' },
    { cmd: '/compress', desc: '压缩历史' },
    { cmd: '/memory show', desc: '看记忆' },
    { cmd: '/stats', desc: '看统计' },
    { cmd: '/tools', desc: '看工具' },
    { cmd: '/mcp', desc: '看 MCP' },
    { cmd: '/resume', desc: '恢复会话' },
    { cmd: '/quit', desc: '退出' },
  ],
  providers: {
    configTarget: '~/.gemini/.env + settings.json',
    note: 'Gemini CLI 官方只认 Gemini 协议端点：DeepSeek / GLM / Kimi 无法直连，需经中转（LiteLLM、AIHubMix 等提供 Gemini 格式入口）。 另外 .env 是「就近优先」——项目目录里的 .gemini/.env 会遮蔽这份全局配置，切换不生效先查项目级 .gemini/.env。shell 导出的 GEMINI_API_KEY 等变量会压过这里的设置：自己在终端里启动 gemini 前请先取消导出，否则你自己的密钥可能发给所选网关。',
  },
} as const satisfies AgentFacts
