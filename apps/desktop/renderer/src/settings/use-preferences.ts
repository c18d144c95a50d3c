import { useEffect, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { DEFAULT_PREFERENCES, type PreferenceKey, type Preferences, readPreference } from './preferences.ts'

type Change = <Key extends PreferenceKey>(key: Key, value: Preferences[Key]) => void

/** The stored choices, and how to make another one: shown at once, stored without waiting. */
export function usePreferences(): [Preferences, Change] {
  const [preferences, setPreferences] = useState(DEFAULT_PREFERENCES)

  useEffect(() => {
    for (const key of Object.keys(DEFAULT_PREFERENCES) as PreferenceKey[]) {
      void callBridge('getSetting', key).then((stored) => {
        setPreferences((now) => ({ ...now, [key]: readPreference(key, stored) }))
      })
    }
  }, [])

  return [
    preferences,
    (key, value) => {
      setPreferences((now) => ({ ...now, [key]: value }))
      void callBridge('setSetting', key, value)
    },
  ]
}
