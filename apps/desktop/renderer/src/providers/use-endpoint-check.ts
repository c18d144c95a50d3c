import type { ModelListResult, ProviderTestResult } from '@kelvaron/shared'
import { useRef, useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import type { endpointOf } from './editor-form.ts'
import { bridgeErrorText } from './provider-rules.ts'

type Endpoint = ReturnType<typeof endpointOf>

/**
 * Asks the endpoint of a form. Each answer belongs to the values that it was asked with: whoever changes them needn't
 * wait for it, and never sees it.
 */
export function useEndpointCheck() {
  const [test, setTest] = useState<ProviderTestResult | 'running'>()
  const [models, setModels] = useState<ModelListResult | 'running'>()
  const testRun = useRef(0)
  const modelsRun = useRef(0)

  async function runTest(endpoint: Endpoint, model: string): Promise<void> {
    const run = ++testRun.current
    setTest('running')
    const { answer, failure } = await askBridge('cliProviderTest', { ...endpoint, model })
    if (run !== testRun.current) return
    setTest(answer ?? { ok: false, detail: `测试失败：${bridgeErrorText(failure)}`, attempts: [] })
  }

  /** Answers the list where it still fits the form. */
  async function fetchModels(endpoint: Endpoint): Promise<ModelListResult | undefined> {
    const run = ++modelsRun.current
    setModels('running')
    const { answer, failure } = await askBridge('cliProviderModels', endpoint)
    if (run !== modelsRun.current) return undefined
    const list = answer ?? { ok: false, models: [], error: `获取失败：${bridgeErrorText(failure)}` }
    setModels(list)
    return list
  }

  return {
    test,
    models,
    runTest,
    fetchModels,
    forgetTest: () => {
      testRun.current += 1
      setTest(undefined)
    },
    forgetModels: () => {
      modelsRun.current += 1
      setModels(undefined)
    },
  }
}
