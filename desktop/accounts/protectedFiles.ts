/**
 * Files that only this person on this machine can read, encrypted with the system's secure storage. Where the system
 * offers none, nothing is written: there is never a plain copy. Two writes of one file must not overlap; whoever owns
 * the file keeps them in order.
 */
import { readFile } from 'node:fs/promises'
import type { SecureStorage } from '../platform.ts'
import { replaceFile } from '../replaceFile.ts'

export type ProtectedFiles = ReturnType<typeof createProtectedFiles>

export function createProtectedFiles(storage: SecureStorage) {
  /** Whether the system really encrypts; some desktops only pretend to. */
  const available = () => storage.isEncryptionAvailable() && storage.getSelectedStorageBackend?.() !== 'basic_text'
  return {
    available,
    decrypt: (bytes: Buffer): string => storage.decryptString(bytes),
    /** Replaces the file whole; false when the system can't encrypt. */
    async write(path: string, text: string): Promise<boolean> {
      if (!available()) return false
      await replaceFile(path, storage.encryptString(text))
      return true
    },
  }
}

/** The file's bytes; null only when there is no file. */
export async function readOrNull(path: string): Promise<Buffer | null> {
  try {
    return await readFile(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}
