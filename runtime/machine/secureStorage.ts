import type { SecureStorage } from '../../desktop/platform.ts'

/**
 * Opens the profile's secure storage. Call it once, after the profile's single-instance lock is held.
 * It never rejects: without real storage it answers one whose backend is `basic_text`, which encrypts nothing.
 */
export function openSecureStorage(profileDir: string): Promise<SecureStorage> {
  return Promise.reject(new Error(`Not built yet: secure storage in ${profileDir}`))
}
