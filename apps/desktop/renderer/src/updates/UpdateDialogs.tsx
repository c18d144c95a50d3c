import { useSyncExternalStore } from 'react'
import { UpdateCheckDialog } from './UpdateCheckDialog.tsx'
import { UpdateDialog } from './UpdateDialog.tsx'
import type { UpdateOffers } from './update-offers.ts'

/** A new version on offer, and the check that the user has asked for. */
export function UpdateDialogs({ offers }: { readonly offers: UpdateOffers }) {
  const { offer, check } = useSyncExternalStore(offers.subscribe, offers.state)
  return (
    <>
      {offer ? <UpdateDialog info={offer} onClose={offers.closeOffer} onSkip={offers.skip} /> : null}
      {check ? <UpdateCheckDialog {...check} onClose={offers.closeCheck} onRetry={offers.checkNow} /> : null}
    </>
  )
}
