/*
 * Checks that a known user is shown before the cloud has answered, and that its later answer
 * replaces that.
 */
import type { AuthState } from '@kelvaron/shared'
import { afterEach, expect, test, vi } from 'vitest'
import { checkLogin } from './login-check.ts'

const user = { id: 'ming', displayName: '小明' }

afterEach(() => {
  globalThis.kelvaron = undefined
})

test('a cloud that takes its time keeps nobody from his terminals, and still has the last word', async () => {
  const shown: boolean[] = []
  const { promise, resolve } = Promise.withResolvers<AuthState>()
  globalThis.kelvaron = { authGetUser: async () => user, authGetState: () => promise }
  const check = checkLogin(({ loggedIn }) => shown.push(loggedIn))
  // The promise is still open here, so this first call can come only from the local user.
  await vi.waitFor(() => expect(shown).toEqual([true]))
  resolve({ loggedIn: false, user: null })
  await check
  expect(shown).toEqual([true, false])
})
