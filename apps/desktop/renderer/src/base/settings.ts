import { type SettingName, type SettingValue, settingText, settingValue } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from './bridge.ts'

/** The usual value where nothing is stored and where nobody answers. */
export async function getSetting<Name extends SettingName>(name: Name): Promise<SettingValue<Name>> {
  return settingValue(name, await callBridge('getSetting', name))
}

export function setSetting<Name extends SettingName>(name: Name, value: SettingValue<Name>): void {
  void callBridge('setSetting', name, settingText(value))
}

/** A setting as it is now, also when another window changes it, and how to change it: shown at once, then stored. */
export function useSetting<Name extends SettingName>(
  name: Name,
): [SettingValue<Name>, (value: SettingValue<Name>) => void] {
  const [value, setValue] = useState(() => settingValue(name, null))
  const load = () => void getSetting(name).then((stored) => setValue(() => stored))
  useEffect(load, [name])
  useBridgeEvent('onSettingChanged', (change) => {
    if (change.key !== name) return
    if (change.value === undefined) load()
    else setValue(() => settingValue(name, settingText(change.value)))
  })
  return [
    value,
    (chosen) => {
      setValue(() => chosen)
      setSetting(name, chosen)
    },
  ]
}
