/**
 * The secure chat's keys, a file an account. They are the only way into that account's secure messages, so bytes that
 * we can't read are never overwritten and never deleted.
 */
import { createHash } from 'node:crypto'
import { readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Log } from '../diagnostics/diagnostics.ts'
import { createRunner } from '../runner.ts'
import { readOrNull, type ProtectedFiles } from './protectedFiles.ts'

const PROTECTED_FILE = /^(session|e2ee-[0-9a-f]{24})\.bin$/

export function createSecureKeys(options: { folder: string; files: ProtectedFiles; log: Log }) {
  const { folder, files, log } = options
  const run = createRunner()
  /** Files whose content this run has read or written; only these may be replaced without a look. */
  const readable = new Set<string>()

  async function load(name: string): Promise<string | null> {
    const bytes = await readOrNull(join(folder, name))
    if (!bytes) return null
    const text = files.available() ? decrypted(bytes) : null
    if (text === null) {
      // A locked keyring looks just like a damaged file, unless another file opens.
      if (!(await opensAnother(name))) {
        throw new Error('Krypteringsnøklene er låst. Lås opp nøkkelringen og prøv igjen.')
      }
      await setAside(name)
      return null
    }
    readable.add(name)
    return text
  }

  async function save(name: string, blob: string): Promise<boolean> {
    if (!files.available()) return false
    if (!readable.has(name)) await load(name)
    const written = await files.write(join(folder, name), blob)
    if (written) readable.add(name)
    return written
  }

  async function opensAnother(name: string): Promise<boolean> {
    if (!files.available()) return false
    for (const other of await readdir(folder)) {
      if (other === name || !PROTECTED_FILE.test(other)) continue
      const bytes = await readOrNull(join(folder, other))
      if (bytes && decrypted(bytes) !== null) return true
    }
    return false
  }

  async function setAside(name: string): Promise<void> {
    const kept = name.replace('.bin', `-unreadable-${Date.now()}.bin`)
    await rename(join(folder, name), join(folder, kept))
    log('error', `secure chat: keys can't be decrypted; kept as ${kept}`)
  }

  function decrypted(bytes: Buffer): string | null {
    try {
      return files.decrypt(bytes)
    } catch {
      return null
    }
  }

  /** Runs `work` for the account's file after everything that was asked of it before. */
  function inTurn<T>(account: unknown, work: (name: string) => Promise<T>): Promise<T> {
    const digest = createHash('sha256').update(String(account ?? '')).digest('hex')
    const name = `e2ee-${digest.slice(0, 24)}.bin`
    return run(name, () => work(name))
  }

  return {
    /** The saved keys; null when there are none. Fails while they exist and can't be opened. */
    load: (account: unknown) => inTurn(account, load),
    /** False when the system can't encrypt. */
    save: (account: unknown, blob: unknown) => inTurn(account, name => save(name, String(blob ?? ''))),
    clear: (account: unknown) => inTurn(account, name => rm(join(folder, name), { force: true })),
  }
}
