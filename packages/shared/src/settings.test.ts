import { expect, test } from 'vitest'
import { type SettingName, settingValue } from './settings.ts'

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
