/*
 * Wraps text between the current key and an end mark without really encrypting it, so that reading
 * fails after `key` has changed or when the end is cut off.
 */
import type { SecureStorage } from '../platform.ts'

/** Secure storage whose key can be swapped and locked, as a keyring's can. */
export function createFakeStorage(): SecureStorage & { key: string; backend: string } {
  return {
    key: 'a',
    backend: 'gnome_libsecret',
    isEncryptionAvailable: () => true,
    getSelectedStorageBackend() {
      return this.backend
    },
    encryptString(text) {
      // Base64 has no `|`, so splitting is exact: 'hi' becomes `a|aGk=|end`.
      return Buffer.from(`${this.key}|${Buffer.from(text).toString('base64')}|end`)
    },
    decryptString(bytes) {
      const [key, text, end] = bytes.toString().split('|')
      if (key !== this.key || end !== 'end') throw new Error('wrong key')
      return Buffer.from(text ?? '', 'base64').toString()
    },
  }
}
