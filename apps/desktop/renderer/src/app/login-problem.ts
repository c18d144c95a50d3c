import type { LoginAnswer } from '@kelvaron/shared'
import type { BridgeResult } from '../base/bridge.ts'

/** What the card says after a login that did not succeed; empty after one that did. */
export function loginProblem({ answer, failure }: BridgeResult<LoginAnswer>): string {
  if (answer?.ok) return ''
  return answer?.error || failure || '登录失败，请重试'
}
