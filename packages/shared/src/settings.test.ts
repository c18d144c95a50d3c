import { expect, test } from 'vitest'
import { isStorable, type SettingName, settingValue } from './settings.ts'

test.each<[SettingName, string | null, unknown]>([
  ['ui.closeBehavior', 'quit', 'quit'],
  ['ui.closeBehavior', 'exit', 'minimize'],
  ['ui.taskqFollowMain', 'true', true],
  ['ui.taskqFollowMain', '1', false],
  ['ui.showFloatingPet', 'false', false],
  ['ui.showFloatingPet', 'False', true],
  ['ui.bgFrost', '55', 55],
  ['ui.bgFrost', 'much', 100],
  ['ui.bgFrost', '', 100],
  ['term.sense.cliHooks', null, true],
])('%s stored as %s means %s', (name, stored, value) => {
  expect(settingValue(name, stored)).toBe(value)
})

test('only what comes back as it was is stored', () => {
  expect([null, undefined, 'x', 0, false].every(isStorable)).toBe(true)
  expect([{}, [], () => 1, Symbol('x')].some(isStorable)).toBe(false)
})
