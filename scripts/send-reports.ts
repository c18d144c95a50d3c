/*
 * Posts report records to a local cloud for one device, with up to `SENDERS` requests at a time,
 * and rejects as soon as one is refused.
 */
import type { LocalCloud } from '@kelvaron/local-cloud'
import type { ReportRecord } from '@kelvaron/shared'

/** Requests under way at a time. */
const SENDERS = 20

/** As if this computer had recorded them. */
export async function sendReports(
  cloud: LocalCloud,
  deviceId: string,
  records: readonly ReportRecord[],
): Promise<void> {
  const waiting = records.values()
  const headers = { authorization: `Bearer ${cloud.loginToken()}`, 'content-type': 'application/json' }
  // All senders draw from the same iterator, so each record goes to just one of them. With 3
  // records, 17 senders find nothing and end at once.
  const send = async () => {
    for (const record of waiting) {
      const url = `${cloud.url}/api/v1/report/records?deviceId=${encodeURIComponent(deviceId)}`
      const answer = await fetch(url, { method: 'POST', headers, body: JSON.stringify(record) })
      if (!answer.ok) throw new Error(`The cloud refused a report: ${answer.status}`)
    }
  }
  await Promise.all(Array.from({ length: SENDERS }, send))
}
