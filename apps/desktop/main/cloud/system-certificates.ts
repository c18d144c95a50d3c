import tls from 'node:tls'
import { logOf } from '../kit/log.ts'

const log = logOf('Network')

const UNKNOWN_SIGNER = /SELF_SIGNED_CERT|UNABLE_TO_GET_ISSUER_CERT|UNABLE_TO_VERIFY_LEAF_SIGNATURE/

/**
 * Companies that look into every connection sign all of them themselves, and put their certificate into the system's
 * store. Node leaves that out, and reading it takes a while: so it counts from the first request that needs it. Answers
 * whether another attempt may succeed.
 */
export function trustSystem(error: unknown): boolean {
  const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error
  if (!(cause instanceof Error && 'code' in cause && UNKNOWN_SIGNER.test(String(cause.code)))) return false
  const known = new Set(tls.getCACertificates('default'))
  const added = tls.getCACertificates('system').filter((certificate) => !known.has(certificate))
  // else another request, sent at the same time, has added them
  if (added.length > 0) {
    tls.setDefaultCACertificates([...known, ...added])
    log.info(`The system's certificates count as well: ${added.length}`)
  }
  return true
}
