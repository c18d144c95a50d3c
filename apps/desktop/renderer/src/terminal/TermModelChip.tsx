interface TermModelChipProps {
  readonly cliCmd?: string
  readonly providerId: string | null
  readonly effectiveProviderId: string | null
  readonly busy: boolean
  readonly configPending: boolean
  readonly onApply: (providerId: string | null, restartNow: boolean) => void
}
export function TermModelChip(_props: TermModelChipProps) {
  return null
}
