import type { EnvReader } from '../kit/env-utils.ts'

/** Where a build for one team puts the address of its cloud; without any address nothing is sent anywhere. */
const DEFAULT_CLOUD_API_BASE = ''

/** Where the cloud is, and the token for as long as nobody is logged in. Read at each call. */
export class CloudApiConfig {
  readonly #readEnvValue: EnvReader

  constructor(readEnvValue: EnvReader) {
    this.#readEnvValue = readEnvValue
  }

  /** Without a slash at the end. */
  getCloudApiBase(): string {
    return (this.#readEnvValue(['KELVARON_CLOUD_API_URL']) ?? DEFAULT_CLOUD_API_BASE).replace(/\/+$/, '')
  }

  getCloudApiToken(): string {
    return this.#readEnvValue(['KELVARON_CLOUD_API_TOKEN'], ['KELVARON_CLOUD_API_URL']) ?? ''
  }
}
