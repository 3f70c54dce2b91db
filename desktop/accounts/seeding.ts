import { LOGIN_UNCONFIRMED } from '../../common/bridge.ts'
import type { SavedAccount } from '../../common/records.ts'
import type { PlatformSession } from '../platform.ts'
import { copyCookies, holdsSession, type CookieJars } from './cookieJars.ts'
import { readIdentity } from './identity.ts'
import type { AccountsState } from './state.ts'

const ANSWER_MS = 20_000

export type SeedAccount = ReturnType<typeof createSeeding>

/**
 * Copies a fresh sign-in into the account's own jar, once the server has confirmed whose it is. An account that has a
 * session keeps it when the sign-in is somebody else's; one that has none fails.
 */
export function createSeeding(options: { jars: CookieJars; state: AccountsState }) {
  const { jars, state } = options
  return async (account: SavedAccount, signal: AbortSignal): Promise<void> => {
    const { baseUrl } = account
    const own = jars.account(account)
    const signedIn = await holdsSession(own, baseUrl)
    if (signedIn && !state.freshSignIns.has(baseUrl)) return
    const signInJar = jars.signIn(baseUrl)
    const person = await signedInPerson(signInJar, baseUrl, signal)
    if (person !== account.me.toLowerCase()) {
      if (signedIn) return
      throw new Error(LOGIN_UNCONFIRMED)
    }
    signal.throwIfAborted()
    // Only now: the server may have renewed the cookie with its answer.
    await copyCookies(signInJar, own, baseUrl)
    state.freshSignIns.delete(baseUrl)
  }
}

/** The address of whoever the server takes the jar's owner for, in lower case; empty when for nobody. */
async function signedInPerson(jar: PlatformSession, baseUrl: string, signal: AbortSignal): Promise<string> {
  // Node forgets a time-out that only `AbortSignal.any` knows.
  const call = new AbortController()
  const stop = () => call.abort()
  const timer = setTimeout(stop, ANSWER_MS)
  signal.addEventListener('abort', stop)
  try {
    signal.throwIfAborted()
    return (await readIdentity(jar, baseUrl, call.signal)).email
  } catch (cause) {
    // The person reads this text.
    throw new Error(LOGIN_UNCONFIRMED, { cause })
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', stop)
  }
}
