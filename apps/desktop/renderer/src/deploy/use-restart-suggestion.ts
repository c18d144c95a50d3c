import type { DeployServer, DeployStep } from '@kelvaron/shared'
import { useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import type { RestartSuggestion } from './StepFields.tsx'

/**
 * Lets the language model look into a service's folder and say how it is restarted. One at a time. `onCommands` gets the
 * card as it was when it was asked for, and refuses when the user has written commands since.
 */
export function useRestartSuggestion(
  server: DeployServer | undefined,
  onCommands: (asked: DeployStep, cmdsText: string) => boolean,
): RestartSuggestion {
  const [state, setState] = useState({ isRunning: false, message: '' })
  const take = useStableCallback(onCommands)

  async function suggest(step: DeployStep) {
    const { params } = step
    if (!server || !params || state.isRunning) return
    setState({ isRunning: true, message: 'AI 正在读取服务器目录并推断重启方式…' })
    const { answer, failure } = await askBridge('deploySuggestRestart', { server, dir: params.dir?.trim() ?? '' })
    const commands = answer?.ok ? (answer.commands ?? []) : []
    if (commands.length > 0 && !take(step, commands.join('\n'))) {
      setState({ isRunning: false, message: `AI 建议：${commands.join('；')}——你已改过命令，没有覆盖` })
      return
    }
    const message =
      commands.length > 0
        ? `AI 已生成（${answer?.reason || '按目录内容推断'}）——可再手动修改`
        : failure
          ? 'AI 调用失败——可点「模仿命令」亲自跑一遍'
          : `AI 没有给出重启命令（${answer?.error || '语言模型不可用'}）。可以点「模仿命令」亲自跑一遍。`
    setState({ isRunning: false, message })
  }
  return { ...state, suggest: (step) => void suggest(step) }
}
