import type { Session } from '../api/types.ts'
import { readJson } from '../values.ts'
import type { KeyValueStorage } from './namespacedStore.ts'

/** The first page of mail of each folder, as it was last seen. */
export type MailPages = ReturnType<typeof createMailPages>

export function createMailPages(storage: KeyValueStorage | null) {
  /** One operation after the other, so that nothing comes back after its account has gone. */
  let last: Promise<unknown> = Promise.resolve()

  function inOrder<T>(operation: (storage: KeyValueStorage) => Promise<T>): Promise<T | null> {
    // It is a cache: a failed read is a missing page, and a failed write changes nothing.
    const result = last.then(() => (storage ? operation(storage) : null)).catch(() => null)
    last = result
    return result
  }

  return {
    /** `place` names the mailbox and the folder. */
    loadMailPage: (session: Session | null, place: string): Promise<unknown> =>
      inOrder(async db => readJson((await db.get(prefixOf(session) + place)) ?? 'null')),

    async saveMailPage(session: Session | null, place: string, page: unknown): Promise<void> {
      await inOrder(db => db.set(prefixOf(session) + place, JSON.stringify(page)))
    },

    async dropMailPages(session: Session): Promise<void> {
      await inOrder(async db => db.removeAll?.(prefixOf(session)))
    },
  }
}

const prefixOf = (session: Session | null) => `inbox:${session?.baseUrl ?? ''}|${session?.me ?? ''}|`
