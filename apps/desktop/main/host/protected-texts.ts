import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWrite, OWNER_ONLY } from '../kit/atomic-write.ts'
import type { HostSecrets } from './host.ts'

const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** Texts protected by a random key that only this user can read. */
export class ProtectedTexts implements HostSecrets {
  readonly #folder: () => string
  #key: Buffer | undefined

  constructor(folder: () => string) {
    this.#folder = folder
  }

  available(): boolean {
    try {
      this.#readKey()
      return true
    } catch {
      return false // the key can be neither read nor made
    }
  }

  async protect(text: string): Promise<string> {
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv(CIPHER, this.#readKey(), nonce)
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([nonce, cipher.getAuthTag(), body]).toString('base64')
  }

  async unprotect(data: string): Promise<string> {
    const bytes = Buffer.from(data, 'base64')
    if (bytes.length < NONCE_BYTES + TAG_BYTES) throw new Error('This is no protected text')
    const decipher = createDecipheriv(CIPHER, this.#readKey(), bytes.subarray(0, NONCE_BYTES))
    decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
    const body = bytes.subarray(NONCE_BYTES + TAG_BYTES)
    return Buffer.concat([decipher.update(body), decipher.final()]).toString('utf8')
  }

  #readKey(): Buffer {
    this.#key ??= readOrMakeKey(this.#folder())
    return this.#key
  }
}

function readOrMakeKey(folder: string): Buffer {
  const path = join(folder, 'protected-texts.key')
  const kept = existsSync(path) ? readFileSync(path) : undefined
  if (kept?.length === KEY_BYTES) return kept
  // nothing opens with it, but somebody may know how to mend it
  if (kept) renameSync(path, `${path}.broken-${Date.now()}`)
  const key = randomBytes(KEY_BYTES)
  atomicWrite(path, key, OWNER_ONLY)
  return key
}
