/** Asked of a page after many events, and answered when it has taken them all. */
export const RECEIPT_CHANNEL = 'pelora:receipt'
