import { app, safeStorage } from 'electron'
import type { HostSecrets } from '../host.ts'
import { ProtectedTexts } from '../protected-texts.ts'

/** The system's keyring; where a Linux desktop has none, a key of our own. */
export function createSecrets(): HostSecrets {
  const ownKey = new ProtectedTexts(() => app.getPath('userData'))
  // `basic_text` means a key that everybody knows
  const hasKeyring = () => process.platform !== 'linux' || safeStorage.getSelectedStorageBackend() !== 'basic_text'
  return {
    available: () => app.isReady() && (hasKeyring() || ownKey.available()),
    protect: async (text) =>
      hasKeyring() ? (await safeStorage.encryptStringAsync(text)).toString('base64') : ownKey.protect(text),
    async unprotect(data) {
      const bytes = Buffer.from(data, 'base64')
      // the keyring's texts begin with the version of their form, ours at random
      const isOfKeyring = /^v\d\d/.test(bytes.toString('latin1', 0, 3))
      return isOfKeyring ? (await safeStorage.decryptStringAsync(bytes)).result : ownKey.unprotect(data)
    },
  }
}
