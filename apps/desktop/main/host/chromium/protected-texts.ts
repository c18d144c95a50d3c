import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { HostSecrets } from '../host.ts'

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
  mkdirSync(folder, { recursive: true })
  try {
    writeFileSync(path, randomBytes(KEY_BYTES), { flag: 'wx', mode: 0o600 })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
  const key = readFileSync(path)
  // never replaced: other texts may still need it
  if (key.length !== KEY_BYTES) throw new Error(`${path} is damaged`)
  return key
}
