import { randomBytes } from 'node:crypto'
import { renameSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWrite, OWNER_ONLY } from '../kit/atomic-write.ts'
import { readOwnFile } from '../kit/own-file.ts'
import { KEY_BYTES, openSealedText, sealText } from '../kit/sealed-text.ts'
import type { HostSecrets } from './host.ts'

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
    return sealText(text, this.#readKey())
  }

  async unprotect(data: string): Promise<string> {
    return openSealedText(data, this.#readKey())
  }

  #readKey(): Buffer {
    this.#key ??= readOrMakeKey(this.#folder())
    return this.#key
  }
}

function readOrMakeKey(folder: string): Buffer {
  const path = join(folder, 'protected-texts.key')
  const kept = readOwnFile(path)
  if (kept?.length === KEY_BYTES) return kept
  // nothing opens with it, but somebody may know how to mend it
  if (kept) renameSync(path, `${path}.broken-${Date.now()}`)
  const key = randomBytes(KEY_BYTES)
  atomicWrite(path, key, OWNER_ONLY)
  return key
}
