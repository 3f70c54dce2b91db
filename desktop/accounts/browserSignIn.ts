/** Signing in through the person's browser, which ends by opening a link that carries the new session cookie. */
import { randomBytes } from 'node:crypto'
import { environmentKey, parseHandoff } from '../policy.ts'
import { storeSessionCookie, type CookieJars } from './cookieJars.ts'
import type { AccountsState } from './state.ts'

const WAIT_MS = 180_000

export function createBrowserSignIn(options: {
  jars: CookieJars
  state: AccountsState
  openBrowser: (url: string) => Promise<void>
  showWindow: () => void
}) {
  const { jars, state, openBrowser, showWindow } = options
  let pending: { nonce: string; baseUrl: string; finish: (ok: boolean) => void } | null = null

  return {
    /** True after an accepted hand-off; false when the wait ended without one. */
    start(baseUrl: string): Promise<boolean> {
      environmentKey(baseUrl)
      pending?.finish(false)
      state.upstream = baseUrl
      const nonce = randomBytes(32).toString('base64url')
      return new Promise(resolve => {
        const finish = (ok: boolean) => {
          clearTimeout(timer)
          if (pending === waiting) pending = null
          resolve(ok)
        }
        const timer = setTimeout(finish, WAIT_MS, false)
        const waiting = { nonce, baseUrl, finish }
        pending = waiting
        openBrowser(`${baseUrl}/app-login?state=${encodeURIComponent(nonce)}`).catch(() => finish(false))
      })
    },

    /** A link that doesn't answer the sign-in being waited for changes nothing. */
    async acceptHandoff(url: string): Promise<void> {
      const waiting = pending
      const cookie = waiting && parseHandoff(url, waiting.nonce)
      if (!cookie) return
      try {
        await storeSessionCookie(jars.signIn(waiting.baseUrl), waiting.baseUrl, cookie)
        state.freshSignIns.add(waiting.baseUrl)
        waiting.finish(true)
        showWindow()
      } catch {
        waiting.finish(false)
      }
    },

    cancel: () => pending?.finish(false),
  }
}
