import { startLocalCloud } from '@kelvaron/local-cloud'
import { expect, test } from 'vitest'
import { isOwnCloud } from './own-cloud.ts'

test('only the cloud of this computer needs no account, not a real one that somebody runs here', async () => {
  const cloud = await startLocalCloud()
  await cloud.close()
  const others = ['', 'https://cloud.example.com', 'http://127.0.0.1:8080', 'http://127.0.0.1:8080/api']
  expect([cloud.url, ...others].filter(isOwnCloud)).toEqual([cloud.url])
})
