import { PET_KINDS, type PetKind } from '../pet/pet-rules.ts'

/** The choices of the settings view that are stored one by one. */
export interface Preferences {
  readonly 'ui.closeBehavior': 'minimize' | 'quit'
  readonly 'ui.taskqFollowMain': 'true' | 'false'
  readonly 'ui.showFloatingPet': 'true' | 'false'
  readonly 'ui.petKind': PetKind
}

export type PreferenceKey = keyof Preferences

/** Also what holds for a value that nobody stored or that means nothing. */
export const DEFAULT_PREFERENCES: Preferences = {
  'ui.closeBehavior': 'minimize',
  'ui.taskqFollowMain': 'false',
  'ui.showFloatingPet': 'true',
  'ui.petKind': 'qiuqiu',
}

const VALUES: { readonly [Key in PreferenceKey]: readonly Preferences[Key][] } = {
  'ui.closeBehavior': ['minimize', 'quit'],
  'ui.taskqFollowMain': ['true', 'false'],
  'ui.showFloatingPet': ['true', 'false'],
  'ui.petKind': PET_KINDS.map((kind) => kind.id),
}

export function readPreference<Key extends PreferenceKey>(key: Key, stored: unknown): Preferences[Key] {
  return VALUES[key].find((value) => value === stored) ?? DEFAULT_PREFERENCES[key]
}
