/** Logging in to the partner's portal: without a word where the workspace vouches for the person, else by browser. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { PortalState, SavedAccount } from '../../common/records.ts'
import { emptyJar } from '../accounts/cookieJars.ts'
import { messageOf } from '../errors.ts'
import type { PlatformSession } from '../platform.ts'
import { endsAfter } from './deadline.ts'
import {
  isPortalToken,
  PORTAL_LOGIN_LIFETIME,
  portalAccountKey,
  portalCallbackParts,
  portalLogin,
  portalOrigin,
  portalRequestActive,
  type PortalLoginRequest,
} from './rules.ts'

const EXPIRED = 'Innloggingen tok for lang tid. Logg inn på nytt for å fortsette.'
const LOST = 'Innloggingen ble ikke fullført her. Logg inn på nytt for å fortsette.'
const EXCHANGE_MS = 15_000

/** An exchange of a code for a session. */
type Attempt = { state: string; accountKey: string }

export function createPortalLogin(options: {
  account: () => SavedAccount | null
  /** The cookie jar of the portal for an account. */
  jarOf: (accountKey: string) => PlatformSession
  openBrowser: (url: string) => Promise<void>
  /** Asks the workspace for a code, in the account's name. */
  grant: (account: SavedAccount, challenge: string, signal: AbortSignal) => Promise<Response>
  status: () => PortalState['state']
  tell: (state: PortalState['state'], error?: string) => PortalState
  /** Whether the portal is on the screen. */
  isShown: () => boolean
  raise: () => void
}) {
  const { account, jarOf, openBrowser, grant, status, tell, isShown, raise } = options
  let pending: PortalLoginRequest | null = null
  let expiry: NodeJS.Timeout | undefined
  let exchanging: Attempt | null = null
  let redeemed: Attempt | null = null
  /** The latest request to open the browser; only that one may report a failure. */
  let opening: object | null = null
  /** Requests that the browser has: their tab can still come back. */
  const delivered = new WeakSet<PortalLoginRequest>()
  let ended = new AbortController()
  /** The last exchange, which may still write cookies. */
  let settled: Promise<unknown> = Promise.resolve()

  const activeKey = () => {
    const open = account()
    return open && portalAccountKey(open)
  }

  function dropPending(): void {
    clearTimeout(expiry)
    pending = null
  }

  function begin(origin: string, accountKey: string): PortalLoginRequest {
    dropPending()
    const request = portalLogin(origin, accountKey, Date.now())
    pending = request
    expiry = setTimeout(() => {
      if (pending !== request) return
      pending = null
      if (['signing-in', 'idle', 'connect'].includes(status())) tell('connect', EXPIRED)
    }, PORTAL_LOGIN_LIFETIME + 1).unref()
    return request
  }

  function exchange(request: PortalLoginRequest, code: string, quiet: boolean): Promise<boolean> {
    const result = redeem(request, code, quiet)
    settled = result
    return result
  }

  async function redeem({ origin, state, verifier, accountKey }: PortalLoginRequest, code: string, quiet: boolean) {
    const attempt: Attempt = { state, accountKey }
    exchanging = attempt
    const jar = jarOf(accountKey)
    const isOurs = () => exchanging === attempt && accountKey === activeKey()

    /** Whose login it was is no longer signed in. A newer login owns the jar by itself. */
    async function discard(): Promise<false> {
      if (exchanging === attempt) {
        exchanging = null
        await emptyJar(jar)
      }
      return false
    }

    try {
      const answer = await jar.fetch(`${origin}/api/auth/desktop/exchange`, {
        method: 'POST',
        cache: 'no-store',
        headers: { 'content-type': 'application/json', origin },
        body: JSON.stringify({ code, verifier }),
        signal: endsAfter(EXCHANGE_MS, ended.signal),
      })
      void answer.body?.cancel()
      if (!isOurs()) return await discard()
      if (!answer.ok) throw new Error('Innloggingen kunne ikke bekreftes. Prøv igjen.')
      await jar.cookies.flushStore()
      await nextTurn()
      if (!isOurs()) return await discard()
      exchanging = null
      redeemed = attempt
      if (!quiet) {
        tell('connected')
        raise()
      }
      return true
    } catch (error) {
      if (exchanging !== attempt) return false
      exchanging = null
      if (!quiet) tell('error', messageOf(error) || 'Innloggingen feilet.')
      return false
    }
  }

  function cancel(): void {
    dropPending()
    ended.abort()
    ended = new AbortController()
    exchanging = redeemed = opening = null
  }

  return {
    cancel,
    /** Whether the browser may still come back with a login of this account. */
    isWaiting: (accountKey: string) => pending?.accountKey === accountKey && portalRequestActive(pending, Date.now()),
    /** A login never outlives the account that began it. */
    keepOnlyFor(accountKey: string): void {
      if ((pending ?? exchanging ?? { accountKey }).accountKey !== accountKey) cancel()
    },
    /** Ends the login of this account, and waits until nothing of it can write cookies any more. */
    async forget(accountKey: string): Promise<void> {
      if ((pending ?? exchanging ?? redeemed)?.accountKey === accountKey) cancel()
      await settled
    },

    /** Logs in with what the workspace says of the person. `signal` ends the question. */
    async link(signedIn: SavedAccount, origin: string, signal: AbortSignal): Promise<'connected' | 'no_access' | null> {
      const request = portalLogin(origin, portalAccountKey(signedIn), Date.now())
      const answer = await grant(signedIn, request.challenge, signal).catch(() => null)
      const body = (await answer?.json().catch(() => null)) as { code?: unknown; error?: unknown } | null
      if (answer?.status === 403 && body?.error === 'no_access') return 'no_access'
      if (!answer?.ok || !isPortalToken(body?.code) || signal.aborted) return null
      return (await exchange(request, body.code, true)) ? 'connected' : null
    },

    /** Opens the browser's login. True when the browser was asked. */
    async signIn(): Promise<boolean> {
      const signedIn = account()
      const origin = signedIn && portalOrigin(signedIn.baseUrl)
      if (!origin) return false
      const accountKey = portalAccountKey(signedIn)
      if (exchanging?.accountKey === accountKey) return false
      // A new request would end the one behind the tab that the person may still have open.
      const isSame = pending?.accountKey === accountKey && pending.origin === origin
      const request = isSame && portalRequestActive(pending, Date.now()) ? pending : begin(origin, accountKey)
      const mine = (opening = {})
      tell('signing-in')
      try {
        await openBrowser(request.url)
        delivered.add(request)
        return true
      } catch {
        if (opening !== mine) return false
        opening = null
        if (!delivered.has(request) && pending === request) dropPending()
        if (status() === 'signing-in') tell('error', 'Kunne ikke åpne innloggingen.')
        return false
      }
    },

    /** Takes the link with which the browser comes back. */
    async accept(link: string): Promise<void> {
      const parts = portalCallbackParts(link)
      if (!parts) return
      if (pending && pending.accountKey === activeKey() && portalRequestActive(pending, Date.now())) {
        // An old tab never ends a newer login.
        if (pending.state !== parts.state) return
        const request = pending
        dropPending()
        opening = null
        await exchange(request, parts.code, false)
        return
      }
      if ([exchanging, redeemed].some(attempt => attempt?.state === parts.state)) return raise()
      if (exchanging) return
      if (!isShown()) {
        const hadOne = pending !== null
        dropPending()
        tell('connect', hadOne ? EXPIRED : LOST)
      }
      raise()
    },
  }
}
