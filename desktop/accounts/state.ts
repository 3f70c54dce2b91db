/** Who is signed in on this machine, as the whole desktop process sees it. */
import { accountId } from '../../common/account.ts'
import type { SavedAccount, SavedSession } from '../../common/records.ts'
import { ENVIRONMENTS } from '../../common/settings.ts'

export type AccountsState = {
  /** The session in force; null before the first load or save, and when signed out. */
  session: SavedSession | null
  /** The environment that calls naming none go to. */
  upstream: string
  /** Environments whose sign-in jar holds a sign-in that no account's own jar has taken over yet. */
  readonly freshSignIns: Set<string>
}

export function createAccountsState(): AccountsState {
  return { session: null, upstream: ENVIRONMENTS.stage, freshSignIns: new Set() }
}

export function activeAccount(session: SavedSession | null): SavedAccount | null {
  return session?.accounts[session.active] ?? null
}

export function sameAccount(one: SavedAccount | null, other: SavedAccount | null): boolean {
  return one !== null && other !== null && accountId(one) === accountId(other)
}
