import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import {
  type DeployProgressEvent,
  type DeployRunEnd,
  type DeployStep,
  deployStep,
  deployTarget,
  read,
} from '@kelvaron/shared'
import { stepParamsToCommands } from '../../../renderer/src/deploy/deploy-model.ts'
import type { DeployStage } from '../../../test/support/deploy-stage.ts'
import type { Account } from '../../../test/support/real-server/real-server.ts'
import type { TestServer } from '../../../test/support/ssh-server.ts'
import { DeployLlm } from '../advice/llm.ts'
import type { RunOrder } from './run-order.ts'
import { DeployRunner } from './runner.ts'

/** The three kinds of runs on a stage, without a language model. `watch` hears of everything while it happens. */
export function runsOn<Host extends TestServer | Account>(
  stage: DeployStage<Host>,
  watch: (event: DeployProgressEvent, run: DeployStage['run']) => void = () => {},
) {
  const runner = new DeployRunner({
    openTransport: stage.openTransport,
    llm: new DeployLlm(() => {
      throw new Error('no key')
    }),
    trace: () => {},
  })
  const order = (fields: object) => ({
    run: stage.newRun(watch),
    target: read(deployTarget, { id: 't-1', name: 'shop', ...fields })!,
    server: stage.server,
    interruption: (why: string) => why,
    lastWhole: [],
    copies: [],
  })
  const andClose = async (run: Promise<DeployRunEnd>) => {
    const result = await run
    await stage.allClosed()
    return result
  }
  return {
    publish: (fields: object, before: Partial<RunOrder> = {}) =>
      andClose(runner.deployExecute({ ...order(fields), ...before })),
    restart: (fields: object) => andClose(runner.deployRestartExecute(order(fields))),
    goBack: (fields: object, { backup }: DeployRunEnd, known?: readonly string[]) =>
      andClose(runner.deployRollback(order(fields), { id: 'v', restores: [], ...backup, known })),
  }
}

export function write(folder: string, files: Readonly<Record<string, string>>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
}

/** A card as the editor saves it. */
export function card(kind: DeployStep['kind'], params: object): DeployStep {
  const step = read(deployStep, { id: `st_${kind}`, kind, name: kind, params })!
  return { ...step, ...stepParamsToCommands(step) }
}

export const isLine = (event: DeployProgressEvent, begin: string) =>
  event.type === 'line' && event.line.startsWith(begin)
