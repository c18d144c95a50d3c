import { expect, test } from 'vitest'
import { NO_TERMINAL } from '../terminals/terminals.ts'
import { providerInfos } from './report-providers.ts'

test.each([
  ['an agent that reads its settings again', 'claude', null, '备用'],
  ['an agent with settings of its own', 'claude', 'p-old', '原来的'],
  ['an agent that reads them only at its start', 'codex', null, '官方账号'],
])('a switch of the provider counts for the next round of %s, or not', (_case, cmd, effectiveProviderId, now) => {
  let active: string | null = null
  const names: Record<string, string> = { 'p-old': '原来的', 'p-new': '备用' }
  const terminal = { ...NO_TERMINAL, kind: 'cli' as const, meta: { cmd }, effectiveProviderId }
  const infoOf = providerInfos(
    { terminal: () => terminal },
    {
      store: { providerGet: (id) => ({ id, name: names[id], model: '' }) as never, providerList: () => [] },
      resolveLiveProviderId: () => active,
    },
  )
  const atStart = infoOf('tsh_a')
  active = 'p-new'
  expect(infoOf('tsh_a', atStart).providerName).toBe(now)

  // the way back, on which a running agent keeps what it has followed
  active = null
  Object.assign(terminal, { effectiveProviderId: effectiveProviderId ?? (cmd === 'claude' ? 'p-new' : null) })
  expect(infoOf('tsh_a', atStart).providerName).toBe(now)
})
