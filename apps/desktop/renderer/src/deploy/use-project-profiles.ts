import type { ProjectProfile } from '@kelvaron/shared'
import { useEffect, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import type { BuildCard } from './target-editor-state.ts'

/** A folder is looked at once its path has stayed the same for this long. */
const REST_MS = 600

interface Lookup {
  readonly dir: string
  timer?: ReturnType<typeof setTimeout>
}

/**
 * What kind of project each build card has, by the card's id. `onChosen` hears of a folder that was chosen here: one
 * that was there before keeps its command, also an empty one.
 */
export function useProjectProfiles(
  builds: readonly BuildCard[],
  onChosen: (buildId: string, profile: ProjectProfile) => void,
): ReadonlyMap<string, ProjectProfile> {
  const [profiles, setProfiles] = useState<ReadonlyMap<string, ProjectProfile>>(new Map())
  const lookups = useRef(new Map<string, Lookup>())
  const tellChosen = useStableCallback(onChosen)

  useEffect(() => {
    const known = lookups.current
    const isOpening = known.size === 0
    for (const { id, dir: typed } of builds) {
      const dir = typed.trim()
      const earlier = known.get(id)
      if (earlier?.dir === dir) continue
      clearTimeout(earlier?.timer)
      const lookup: Lookup = { dir }
      known.set(id, lookup)
      if (!dir) {
        setProfiles((now) => new Map([...now].filter(([buildId]) => buildId !== id)))
        continue
      }
      lookup.timer = setTimeout(async () => {
        const profile = await callBridge('deployProjectProfile', dir)
        if (!profile || known.get(id) !== lookup) return
        setProfiles((now) => new Map(now).set(id, profile))
        if (!isOpening) tellChosen(id, profile)
      }, REST_MS)
    }
  }, [builds, tellChosen])

  useEffect(() => {
    const known = lookups.current
    return () => {
      for (const { timer } of known.values()) clearTimeout(timer)
      known.clear()
    }
  }, [])
  return profiles
}
