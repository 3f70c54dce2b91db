import type { SavedSession, Session, SessionStorage } from './types.ts'

/** Reads the accounts file. The desktop process, which keeps it, checks more; null means that nobody is signed in. */
export function normalizeSavedSession(value: unknown): SavedSession | null {
  if (typeof value !== 'object' || value === null) return null
  const { accounts, active } = value as { accounts?: unknown; active?: unknown }
  // An older file holds one session by itself.
  const kept = (Array.isArray(accounts) ? accounts : [value]).filter(isSession)
  if (kept.length === 0) return null
  const index = Number.isInteger(active) ? (active as number) : 0
  return { version: 2, active: Math.min(Math.max(0, index), kept.length - 1), accounts: kept }
}

/** Accounts that live as long as the page, for a page without a desktop process. */
export function memorySessionStorage(): SessionStorage {
  let saved: SavedSession | null = null
  return {
    load: async () => saved,
    save: async session => {
      saved = session
    },
    clear: async () => {
      saved = null
    },
  }
}

function isSession(entry: unknown): entry is Session {
  const { baseUrl, me } = (entry ?? {}) as Partial<Session>
  return typeof baseUrl === 'string' && baseUrl !== '' && typeof me === 'string' && me !== ''
}
