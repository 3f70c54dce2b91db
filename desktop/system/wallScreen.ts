/**
 * The screen on the wall that shows what the person shows it. It shall be free again when the page goes that led it, and
 * a page that goes can't send anything any more.
 */
import type { Accounts } from '../accounts/accounts.ts'
import { activeAccount } from '../accounts/state.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import { messageOf } from '../errors.ts'

export type WallScreen = ReturnType<typeof createWallScreen>

export function createWallScreen({ accounts, log }: { accounts: () => Pick<Accounts, 'jars' | 'state'>; log: Log }) {
  let free = async () => {}
  return {
    /** The page shows something on this screen now, for the open account; on null it has let go by itself. */
    follow(device: unknown): void {
      const { jars, state } = accounts()
      const account = activeAccount(state.session)
      free = async () => {}
      if (typeof device !== 'string' || !account) return
      const { baseUrl } = account
      free = async () => {
        const answer = await jars.account(account).fetch(`${baseUrl}/api/tv/cast/stop`, {
          method: 'POST',
          headers: { 'content-type': 'application/json', origin: baseUrl },
          body: JSON.stringify({ device_id: device }),
          signal: AbortSignal.timeout(10_000),
        })
        if (!answer.ok) throw new Error(`the server answered ${answer.status}`)
      }
    },
    /** The page is gone. */
    free(): void {
      free().catch(error => log('warning', `screen on the wall: it may still show the page: ${messageOf(error)}`))
      free = async () => {}
    },
  }
}
