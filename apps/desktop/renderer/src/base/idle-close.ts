import { DEFAULT_IDLE_TIMEOUT_MS, HOUR_MS } from '@kelvaron/shared'

/** After how much idleness a terminal closes by itself. The first one holds wherever nothing was chosen. */
export const IDLE_CLOSE_OPTIONS = [
  { ms: DEFAULT_IDLE_TIMEOUT_MS, short: '2h', label: '2h · 2小时' },
  { ms: 8 * HOUR_MS, short: '8h', label: '8h · 8小时' },
  { ms: 24 * HOUR_MS, short: '1天', label: '1天 · 24小时' },
  { ms: 168 * HOUR_MS, short: '7天', label: '7天 · 168小时' },
  { ms: 0, short: '永久', label: '永久（不自动关闭）' },
] as const
