/** What the workspace says for an account at the partner's portal. The portal never sees the account's own cookies. */
import type { SavedAccount } from '../../common/records.ts'
import type { CookieJars } from '../accounts/cookieJars.ts'
import { readIdentity } from '../accounts/identity.ts'
import { endsAfter } from './deadline.ts'

const SESSION_MS = 12_000
const GRANT_MS = 15_000

export function createVouching(jars: () => Pick<CookieJars, 'account'>) {
  return {
    /** Whether the account's session still belongs to its person. */
    async verifyAccount(account: SavedAccount): Promise<boolean> {
      const { email } = await readIdentity(jars().account(account), account.baseUrl, AbortSignal.timeout(SESSION_MS))
      return email === account.me.toLowerCase()
    },
    /** Asks for a code that only the holder of the challenge's secret can use. */
    grant: (account: SavedAccount, challenge: string, signal: AbortSignal): Promise<Response> =>
      jars().account(account).fetch(`${account.baseUrl}/api/klientportal/auth/desktop/grant`, {
        method: 'POST',
        cache: 'no-store',
        headers: { 'content-type': 'application/json', origin: account.baseUrl },
        body: JSON.stringify({ challenge }),
        signal: endsAfter(GRANT_MS, signal),
      }),
  }
}
