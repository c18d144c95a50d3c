import { join } from 'node:path'
import { defineConfig } from 'vitest/config'
import { PATIENCE_MS } from './apps/desktop/test/support/wait-for.ts'

/** These start whole applications or browsers, from what `npm run build` has made. */
export const APPLICATION_TESTS = ['apps/desktop/test/*.test.ts', 'apps/desktop/main/host/chromium/*.test.ts']

// it is about noon for all tests and what they start, or the day would end for one of them now and then
const offset = 12 - new Date().getUTCHours()
process.env.TZ = `Etc/GMT${offset > 0 ? '-' : '+'}${Math.abs(offset)}`

// Whoever starts programs may have to wait for a machine that is busy with others. What a test waits for has a limit of
// its own; this one only ends what hangs.
const patience = {
  testTimeout: 900_000,
  hookTimeout: 900_000,
  expect: { poll: { timeout: PATIENCE_MS } },
  setupFiles: [join(import.meta.dirname, 'apps/desktop/test/support/patience.ts')],
}

/** The package only starts a download; its double behaves as the program does. */
const alias = { electron: join(import.meta.dirname, 'apps/desktop/test/support/electron/electron.ts') }

export default defineConfig({
  test: {
    // those of one file that run beside each other mostly wait for a server or an agent
    maxConcurrency: 10,
    projects: [
      {
        resolve: { alias },
        test: {
          name: 'unit',
          include: ['apps/**/*.test.{ts,tsx}', 'packages/**/*.test.ts'],
          exclude: ['**/node_modules/**', ...APPLICATION_TESTS],
          ...patience,
        },
      },
      {
        resolve: { alias },
        test: {
          name: 'application',
          include: APPLICATION_TESTS,
          // each is some ten processes, and they come after the others
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
          ...patience,
        },
      },
    ],
  },
})
