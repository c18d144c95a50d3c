import { type BridgeMethod, bridgeTable } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { launchApp } from './support/launch-app.ts'

/** One ends the application, the other waits for the user's browser. */
const LEFT_OUT: ReadonlySet<string> = new Set<BridgeMethod>(['quitApp', 'authLogin'])

const METHODS = Object.entries(bridgeTable).flatMap(([name, { kind }]) =>
  kind === 'event' || LEFT_OUT.has(name) ? [] : [name],
)

const ODD_VALUES = {
  nothing: undefined,
  null: null,
  'a number': -7,
  'an unknown id': 'tsh_unknown',
  'a long text': 'x'.repeat(20_000),
  'an empty record': {},
  'a record of wrong types': {
    sessionId: {},
    id: [1],
    url: {},
    cwd: 7,
    items: 'abc',
    groups: [null, 3],
    parts: [null],
  },
}

test('every request of a page is answered, whatever it sends, and the application goes on', async () => {
  await using app = await launchApp()
  const page = await app.window('/main')
  for (const [name, value] of Object.entries(ODD_VALUES)) {
    const unanswered = await page.evaluate(
      async (methods, argument) => {
        const open = new Set(methods)
        const bridge = window.kelvaron as unknown as Record<string, (...args: unknown[]) => unknown>
        const answers = methods.map(async (method) => {
          try {
            await bridge[method]?.(argument, argument, argument)
          } catch {
            // a refusal is an answer
          }
          open.delete(method)
        })
        await Promise.race([Promise.all(answers), new Promise((resolve) => setTimeout(resolve, 10_000))])
        return [...open]
      },
      METHODS,
      value,
    )
    expect(unanswered, name).toEqual([])
  }
  expect(app.log()).not.toMatch(/UNCAUGHT|UNHANDLED/)
  const { sessionId } = await page.evaluate(() => window.kelvaron.shellSpawn(''))
  const { sessions } = await page.evaluate(() => window.kelvaron.shellList())
  expect(sessions.map((session) => session.sessionId)).toContain(sessionId)
})
