import type { PresetDraft, PresetEdit, PresetGroup, SessionPreset } from './preset-types.ts'

interface Props {
  open: boolean
  presets: readonly PresetGroup[]
  onChange: (edit: PresetEdit) => void
  onOpenPreset: (preset: SessionPreset) => void
  initialDraft?: PresetDraft
  onSessionCreated?: (preset: SessionPreset, groupId: string) => void
  onClose: () => void
}
export function PresetManagerDialog(_props: Props) {
  return null
}
