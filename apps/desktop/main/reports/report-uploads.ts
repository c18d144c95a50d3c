import { messageOf, type ReportRecord } from '@kelvaron/shared'
import { maySendAs } from '../cloud/cloud-auth.ts'
import { type CloudAccess, type CloudCall, CloudClient, isOwnAnswer } from '../cloud/cloud-request.ts'
import { logOf } from '../kit/log.ts'
import type { OwnedRecord } from './report-records.ts'
import type { PushOutcome } from './send-slots.ts'

const log = logOf('Report')

const RECORDS = '/api/v1/report/records'
const TIMEOUT_MS = 10_000

interface UploadsDeps {
  readonly access: CloudAccess
  readonly getUserId: () => string
  readonly getDeviceId: () => string
}

/** Hands records to the cloud. Each goes to its owner's account: while somebody else is logged in, it isn't sent. */
export class ReportUploads {
  readonly #deps: UploadsDeps
  readonly #cloud: CloudClient
  /** Until the cloud says otherwise; then asked again at the next start. */
  #takesParts = true

  constructor(deps: UploadsDeps) {
    this.#deps = deps
    this.#cloud = new CloudClient(deps.access)
  }

  maySend({ userId }: Pick<OwnedRecord, 'userId'>): boolean {
    const { access, getUserId } = this.#deps
    return access.getEffectiveToken() !== '' && maySendAs(getUserId(), userId)
  }

  /** The cloud puts it in the place of what it has of that terminal. */
  async pushRecord(owned: OwnedRecord): Promise<boolean> {
    const response = await this.#post('', owned, 'push')
    return response?.ok ?? false
  }

  /** The cloud adds its tasks and rounds to what it has of that terminal. */
  async pushPartialRecord(owned: OwnedRecord): Promise<PushOutcome> {
    if (!this.#takesParts) return 'unsupported'
    const response = await this.#post('/partial', owned, 'partial push')
    if (response?.ok) return 'ok'
    if (response && isOwnAnswer(response) && (response.status === 404 || response.status === 405)) {
      log.info('partial endpoint missing → fallback to full push')
      this.#takesParts = false
      return 'unsupported'
    }
    return 'fail'
  }

  /** Nothing where there was no answer. */
  async #post(path: string, owned: OwnedRecord, name: string): Promise<Response | undefined> {
    // nothing may come between this and the request: the login could change
    if (!this.maySend(owned)) return undefined
    const call: CloudCall & { body: ReportRecord } = { method: 'POST', body: owned.record, timeoutMs: TIMEOUT_MS }
    const deviceId = encodeURIComponent(this.#deps.getDeviceId())
    try {
      const response = await this.#cloud.send(`${RECORDS}${path}?deviceId=${deviceId}`, call)
      await response.body?.cancel()
      if (!response.ok) log.warn(`${name} failed: HTTP ${response.status}`)
      return response
    } catch (error) {
      log.warn(`${name} error: ${messageOf(error)}`)
      return undefined
    }
  }
}
