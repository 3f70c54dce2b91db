/** Calls of the active account to its own server, whichever environment a sign-in looks at meanwhile. */
import type { Accounts } from '../accounts/accounts.ts'
import { activeAccount } from '../accounts/state.ts'
import type { Platform } from '../platform.ts'
import { createFetchUpstream, type UpstreamInit } from '../proxy/upstream.ts'

/** Reads who is active before it first waits, so a check right before the call holds for it. No time limit. */
export type DriveCall = (path: string, init: UpstreamInit) => Promise<Response>

export function createDriveCall(
  { net }: Pick<Platform, 'net'>,
  accounts: () => Pick<Accounts, 'jars' | 'state'>,
): DriveCall {
  const fetchUpstream = createFetchUpstream(net)
  return async (path, init) => {
    const { jars, state } = accounts()
    const account = activeAccount(state.session)
    if (!account) throw new Error('nobody is signed in')
    init.headers.set('origin', account.baseUrl)
    return fetchUpstream(jars.account(account), `${account.baseUrl}${path}`, init)
  }
}
