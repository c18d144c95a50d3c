import type { DeployStepKind } from '@kelvaron/shared'
import { concludeRun } from './health-verdict.ts'
import { HALF_UPDATED, waitForOthers } from './other-runs.ts'
import { leaveServer, RunEnd, type RunTools } from './run-tools.ts'
import { StepLoop } from './step-loop.ts'

const KINDS: readonly DeployStepKind[] = ['restart', 'health', 'custom']

/** Only what brings the service up again; its files stay as they are. */
export async function restart(tools: RunTools): Promise<undefined> {
  const { report, target, transport } = tools
  const steps = target.steps.filter(({ kind, commands }) => KINDS.includes(kind) && commands.length > 0)
  if (steps.length === 0) throw new RunEnd('没有可执行的重启命令——先在「项目重启」页签配置启动服务/健康检查')
  report.plan([...steps.map(({ id, name }) => ({ key: id, label: name })), { key: 'verify', label: '健康与汇总' }])

  const session = transport.openMainSession()
  const loop = new StepLoop(tools, session)
  try {
    await waitForOthers(tools, session, steps[0]!.id, HALF_UPDATED)
    for (const step of steps) await loop.runStep(step)
  } finally {
    await leaveServer(tools, session)
  }

  await concludeRun(tools, loop, { moment: '重启后' })
}
