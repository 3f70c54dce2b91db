import type { Clock } from '../clock.ts'
import { writeKeyRing, type KeyRing } from './keyRing.ts'

/** Keeps each account's keys between two starts; the host encrypts them. A `save` that can't be safe rejects. */
export type KeyStorage = {
  load(accountId: string): Promise<string | null>
  save(accountId: string, text: string): Promise<void>
  clear(accountId: string): Promise<void>
}

/** The storage took a change of the keys no more. What it holds is older, so nothing may be sealed until it does. */
export class KeysNotSaved extends Error {
  override name = 'KeysNotSaved'

  constructor(cause?: unknown) {
    super('Krypteringsnøklene kunne ikke lagres sikkert på denne maskinen.', { cause })
  }
}

/** For a page without a host: keys live as long as the page. */
export function memoryKeyStorage(): KeyStorage {
  const saved = new Map<string, string>()
  return {
    load: async accountId => saved.get(accountId) ?? null,
    save: async (accountId, text) => void saved.set(accountId, text),
    clear: async accountId => void saved.delete(accountId),
  }
}

/** Writes one account's keys, one save at a time. */
export type KeyFile = {
  /** Writes a moment later, together with the changes that follow. When that fails, the next change tries again. */
  saveSoon(): void
  /**
   * Resolves when everything up to now is written. Rejects when it can't be and an older state stays behind, whose
   * keys the next start would use again. A storage that holds nothing may refuse: then all keys end with the page.
   */
  save(): Promise<void>
  /** From now on these keys are written, in place of the ones before. */
  replace(ring: KeyRing): void
  /** Writes what is waiting, then nothing any more. */
  close(): Promise<void>
  /** Deletes everything; no late save brings it back. Never rejects: the server has let go of these keys already. */
  erase(): Promise<void>
}

const SAVE_DELAY_MS = 250

export function openKeyFile(
  ring: KeyRing,
  options: {
    storage: KeyStorage
    accountId: string
    clock: Clock
    /** The storage holds an older state of these keys. */
    holdsOlder: boolean
  },
): KeyFile {
  const { storage, accountId, clock } = options
  let { holdsOlder } = options
  let status: 'open' | 'closed' | 'erased' = 'open'
  let timer: unknown = null
  /** The save that hasn't begun yet; it will hold every change until it does. */
  let next: Promise<void> | null = null
  /** Settles with the last save that was asked for, and never rejects. */
  let done: Promise<void> = Promise.resolve()

  function save(): Promise<void> {
    stopTimer()
    if (status !== 'open') return done
    if (!next) {
      next = done.then(begin)
      done = next.catch(error => console.warn('secure: the keys could not be saved', error))
    }
    return next
  }

  async function begin(): Promise<void> {
    next = null
    if (status === 'erased') return
    try {
      await storage.save(accountId, writeKeyRing(ring))
      holdsOlder = true
    } catch (error) {
      if (holdsOlder) throw new KeysNotSaved(error)
    }
  }

  function stopTimer(): void {
    if (timer !== null) clock.clearTimeout(timer)
    timer = null
  }

  return {
    save,
    saveSoon() {
      stopTimer()
      if (status === 'open') timer = clock.setTimeout(() => void save().catch(() => {}), SAVE_DELAY_MS)
    },
    replace(other) {
      ring = other
    },
    close() {
      if (timer !== null) void save().catch(() => {})
      status = 'closed'
      return done
    },
    erase() {
      stopTimer()
      status = 'erased'
      return done
        .then(() => storage.clear(accountId))
        .catch(error => console.warn('secure: the keys could not be deleted', error))
    },
  }
}
