import { randomBytes } from 'node:crypto'
import { existsSync, renameSync } from 'node:fs'
import type { HostSecrets } from '../host/host.ts'
import { atomicWrite, OWNER_ONLY } from '../kit/atomic-write.ts'
import { readOwnFile } from '../kit/own-file.ts'
import { KEY_BYTES, openSealedText, sealText } from '../kit/sealed-text.ts'

/** Protects the providers' keys, at once and as often as asked. */
export interface ProviderCrypto {
  available(): boolean
  /** Base64 text; throws when it can't be protected. */
  encrypt(text: string): string
  /** Throws for a text of another user or machine. */
  decrypt(data: string): string
}

/**
 * The desktop protects texts for this user only, but answers later; a switch or a terminal's start needs its key at
 * once. So the desktop protects one random key, read here, and that key protects all others.
 */
export async function openProviderCrypto(secrets: HostSecrets, keyFile: string): Promise<ProviderCrypto> {
  let key: Buffer | undefined
  /** A new key gets its file with the first text that needs it. */
  let unsaved = ''
  if (secrets.available()) {
    key = await readKey(secrets, keyFile)
    if (!key) {
      key = randomBytes(KEY_BYTES)
      unsaved = await secrets.protect(key.toString('base64')).catch(() => '')
      if (unsaved === '') key = undefined
    }
  }

  const openKey = (): Buffer => {
    if (!key || !secrets.available()) throw new Error('protected storage is not available')
    return key
  }
  const saveKey = () => {
    if (unsaved === '') return
    // another user's or machine's, or one that only failed to open today
    if (existsSync(keyFile)) renameSync(keyFile, `${keyFile}.broken-${Date.now()}`)
    atomicWrite(keyFile, unsaved, OWNER_ONLY)
    unsaved = ''
  }

  return {
    available: () => key !== undefined && secrets.available(),
    encrypt(text) {
      const sealed = sealText(text, openKey())
      saveKey()
      return sealed
    },
    decrypt: (data) => openSealedText(data, openKey()),
  }
}

async function readKey(secrets: HostSecrets, keyFile: string): Promise<Buffer | undefined> {
  const sealed = readOwnFile(keyFile)
  if (!sealed) return undefined
  try {
    const key = Buffer.from(await secrets.unprotect(sealed.toString('utf8')), 'base64')
    return key.length === KEY_BYTES ? key : undefined
  } catch {
    return undefined // it doesn't open here
  }
}
