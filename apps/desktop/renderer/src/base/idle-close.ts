import { DEFAULT_IDLE_TIMEOUT_MS } from '@kelvaron/shared'

const HOUR = 3_600_000

/** After how much idleness a terminal closes by itself. The first one holds wherever nothing was chosen. */
export const IDLE_CLOSE_OPTIONS = [
  { ms: DEFAULT_IDLE_TIMEOUT_MS, short: '2h', label: '2h · 2小时' },
  { ms: 8 * HOUR, short: '8h', label: '8h · 8小时' },
  { ms: 24 * HOUR, short: '1天', label: '1天 · 24小时' },
  { ms: 168 * HOUR, short: '7天', label: '7天 · 168小时' },
  { ms: 0, short: '永久', label: '永久（不自动关闭）' },
] as const
