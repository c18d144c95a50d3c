import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['apps/**/*.test.{ts,tsx}', 'packages/**/*.test.ts'],
    // whole applications start in some tests, on machines that are busy with others
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
})
