import type { Appearance } from '../app/use-appearance.ts'

export function SettingsPanel(_props: { readonly appearance: Appearance }) {
  return <div className="sheet" />
}
