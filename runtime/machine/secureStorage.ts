import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { SecureStorage } from '../../desktop/platform.ts'
import { withKeyring } from './keyring.ts'

/**
 * Opens the profile's secure storage: one key, held in the profile's own keyring, encrypts every text.
 * It never rejects; without a keyring it says so and answers a storage whose backend is `basic_text`, which encrypts
 * nothing.
 *
 * Call it once, when the profile's single-instance lock is held, and start no other program until it has answered:
 * meanwhile `DBUS_SESSION_BUS_ADDRESS` names the keyring's own bus.
 */
export async function openSecureStorage(profileDir: string): Promise<SecureStorage> {
  try {
    return createStorage(await readKey(join(profileDir, 'Keyring')))
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error)
    console.error(
      `There is no secure storage, so nobody can sign in: ${reason}. ` +
        'It needs the packages dbus and gnome-keyring.',
    )
    return noStorage
  }
}

/** Whether texts are really encrypted: without, nothing that needs protection may be written. */
export function isRealStorage(storage: SecureStorage): boolean {
  return storage.isEncryptionAvailable() && storage.getSelectedStorageBackend?.() !== 'basic_text'
}

const KEY_NAME = 'profile key'

/**
 * The folder exists exactly when its key does. A keyring that can't be reached may answer as if it were empty, and a
 * new key would then make everything that was stored unreadable: so a missing key in an existing folder is a failure.
 * Only when its files are gone or empty nobody will ever read the old key again, and another one takes its place.
 */
async function readKey(folder: string): Promise<Buffer> {
  if (isLost(folder)) {
    const kept = `${folder}.lost-${Date.now()}`
    renameSync(folder, kept)
    console.error(`The keyring's files are gone or empty, so a new one takes its place. What is left lies in ${kept}.`)
  }
  if (!existsSync(folder)) await makeKey(folder)
  const key = await withKeyring(folder, keyring => keyring.read(KEY_NAME))
  if (!key) throw new Error(`the keyring has lost its key. To begin anew, remove ${folder}`)
  return Buffer.from(key, 'base64')
}

/** Whether the keyring, or the password that opens it, has lost what stood in its file. */
function isLost(folder: string): boolean {
  if (!existsSync(folder)) return false
  const hasContent = (path: string) => (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0
  const keyrings = join(folder, 'keyrings')
  const names = existsSync(keyrings) ? readdirSync(keyrings).filter(name => name.endsWith('.keyring')) : []
  return !hasContent(join(folder, 'password')) || !names.some(name => hasContent(join(keyrings, name)))
}

async function makeKey(folder: string) {
  const unfinished = `${folder}.new`
  rmSync(unfinished, { recursive: true, force: true })
  await withKeyring(unfinished, keyring => keyring.write(KEY_NAME, randomBytes(32).toString('base64')))
  renameSync(unfinished, folder)
}

const CIPHER = 'aes-256-gcm'
const NONCE_LENGTH = 12
const TAG_LENGTH = 16

/** Encrypted texts are nonce, authentication tag and cipher text, in this order. */
function createStorage(key: Buffer): SecureStorage {
  return {
    isEncryptionAvailable: () => true,
    getSelectedStorageBackend: () => 'gnome_libsecret',
    encryptString(text) {
      const nonce = randomBytes(NONCE_LENGTH)
      const cipher = createCipheriv(CIPHER, key, nonce)
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), encrypted])
    },
    decryptString(bytes) {
      const tagEnd = NONCE_LENGTH + TAG_LENGTH
      const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, NONCE_LENGTH), { authTagLength: TAG_LENGTH })
      decipher.setAuthTag(bytes.subarray(NONCE_LENGTH, tagEnd))
      return Buffer.concat([decipher.update(bytes.subarray(tagEnd)), decipher.final()]).toString('utf8')
    },
  }
}

const noStorage: SecureStorage = {
  isEncryptionAvailable: () => false,
  getSelectedStorageBackend: () => 'basic_text',
  encryptString: refuse,
  decryptString: refuse,
}

function refuse(): never {
  throw new Error('There is no secure storage')
}
