import {
  cutText,
  type DeployState,
  deployState,
  messageOf,
  type Outcome,
  read,
  readJson,
  record,
  text,
} from '@kelvaron/shared'
import type { CloudClient } from '../cloud/cloud-request.ts'
import { logOf } from '../kit/log.ts'
import type { DeployRunRecord } from './run-record.ts'

const log = logOf('deploy-cloud')
const runLog = logOf('deploy-runs')

const READ_TIMEOUT_MS = 6000
const WRITE_TIMEOUT_MS = 8000
const DETAIL_LENGTH = 300
const LOGGED_LENGTH = 4000

/** What the cloud keeps of deployments: finished runs, and a copy of the servers and targets. */
export class DeployCloud {
  readonly #client: Pick<CloudClient, 'send'>
  readonly #getDeviceId: () => string

  constructor(client: Pick<CloudClient, 'send'>, getDeviceId: () => string) {
    this.#client = client
    this.#getDeviceId = getDeviceId
  }

  /** False: it has to be sent again. */
  async postRun(run: DeployRunRecord): Promise<boolean> {
    try {
      const call = { method: 'POST', body: run, timeoutMs: WRITE_TIMEOUT_MS } as const
      const response = await this.#client.send(this.#ofThisDevice('/api/v1/deploy/runs'), call)
      await response.body?.cancel()
      if (!response.ok) runLog.warn(`push failed: HTTP ${response.status}`)
      return response.ok
    } catch (error) {
      runLog.warn('push error:', messageOf(error))
      return false
    }
  }

  async deployStateGet(): Promise<DeployState | null> {
    try {
      const response = await this.#client.send(this.#ofThisDevice('/api/v1/deploy/state'), {
        timeoutMs: READ_TIMEOUT_MS,
      })
      if (response.ok) return read(deployState, await response.json()) ?? null
      await response.body?.cancel()
      log.warn(`GET failed: HTTP ${response.status}`)
    } catch (error) {
      log.warn('GET error:', messageOf(error))
    }
    return null
  }

  /** From before each device had its own copy. */
  async deployStateGetLegacy(): Promise<DeployState | null> {
    try {
      const response = await this.#client.send('/api/v1/deploy/state', { timeoutMs: READ_TIMEOUT_MS })
      return response.ok ? (read(deployState, await response.json()) ?? null) : null
    } catch {
      // most accounts have none
      return null
    }
  }

  async deployStatePut({ servers, targets }: DeployState): Promise<Outcome> {
    try {
      const call = { method: 'PUT', body: { servers, targets }, timeoutMs: WRITE_TIMEOUT_MS } as const
      const response = await this.#client.send(this.#ofThisDevice('/api/v1/deploy/state'), call)
      const answer = await response.text().catch(() => '')
      if (response.ok) {
        log.info(`PUT ok: ${servers.length} servers, ${targets.length} targets`)
        return { ok: true }
      }
      log.warn(`PUT failed: HTTP ${response.status}`, cutText(answer, LOGGED_LENGTH))
      const detail = detailOf(answer)
      return { ok: false, error: `HTTP ${response.status}${detail && `：${detail}`}` }
    } catch (error) {
      log.warn('PUT error:', messageOf(error))
      return { ok: false, error: messageOf(error) }
    }
  }

  #ofThisDevice(path: string): string {
    return `${path}?deviceId=${encodeURIComponent(this.#getDeviceId())}`
  }
}

/** The service puts the cause at the end of a long message. */
function detailOf(answer: string): string {
  const message = readJson(record({ message: text }), answer)?.message.trim()
  if (!message) return cutText(answer, DETAIL_LENGTH)
  return message.length > DETAIL_LENGTH ? `…${message.slice(-DETAIL_LENGTH)}` : message
}
