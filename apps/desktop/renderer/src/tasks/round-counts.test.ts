import { expect, test } from 'vitest'
import { RoundCounts, type RoundsByDay } from './round-counts.ts'

const shop = { cwd: '/shop', cliCmd: 'claude' }
const blog = { cwd: '/blog', cliCmd: 'claude' }

function stage() {
  const asked: { what: string; answer: (rounds?: RoundsByDay) => Promise<void> }[] = []
  const shown: (RoundsByDay | undefined)[] = []
  const counts = new RoundCounts(
    (days, scope) =>
      new Promise((resolve) => {
        const answer = async (rounds?: RoundsByDay) => {
          resolve(rounds)
          await new Promise((done) => setTimeout(done))
        }
        asked.push({ what: `${scope?.cwd} ${days}`, answer })
      }),
    (rounds) => shown.push(rounds),
  )
  return { counts, asked, shown, questions: () => asked.map(({ what }) => what) }
}

test('a larger span waits for the one that is loading, a smaller one asks for nothing', async () => {
  const { counts, asked, shown, questions } = stage()
  void counts.want(90, shop)
  void counts.want(200, shop)
  void counts.want(150, shop)
  expect(questions()).toEqual(['/shop 90'])
  await asked[0]?.answer({ a: 1 })
  expect(questions()).toEqual(['/shop 90', '/shop 200'])
  await asked[1]?.answer({ a: 2 })
  void counts.want(120, shop)
  expect(asked).toHaveLength(2)
  expect(shown.at(-1)).toEqual({ a: 2 })
})

test('another project during a load is loaded next, and the late answer is not shown', async () => {
  const { counts, asked, shown, questions } = stage()
  void counts.want(90, shop)
  void counts.want(90, blog)
  await asked[0]?.answer({ shop: 1 })
  await asked[1]?.answer({ blog: 1 })
  expect(questions()).toEqual(['/shop 90', '/blog 90'])
  expect(shown.filter(Boolean)).toEqual([{ blog: 1 }])
})

test('a failure ends the loading; the next wish tries again', async () => {
  const { counts, asked } = stage()
  void counts.want(90, shop)
  await asked[0]?.answer(undefined)
  expect(asked).toHaveLength(1)
  void counts.want(90, shop)
  expect(asked).toHaveLength(2)
})
