/*
 * Checks that a Drive call goes to the base URL of the active account and carries that same
 * address as its origin, whatever `state.upstream` says.
 */
import { expect, test } from 'vitest'
import type { SavedAccount } from '../../common/records.ts'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { createCookieJars } from '../accounts/cookieJars.ts'
import { createAccountsState } from '../accounts/state.ts'
import { createFakeSessions } from '../testing/fakeSessions.ts'
import { createDriveCall } from './calls.ts'

test('documents go to the own server of the active account, also while somebody signs in elsewhere', async () => {
  const asked: string[] = []
  const { sessions, net } = createFakeSessions(({ url, headers }) => {
    asked.push(`${url} from ${headers.get('origin')}`)
    return new Response()
  })
  const state = createAccountsState()
  const call = createDriveCall({ net }, () => ({ jars: createCookieJars(sessions), state }))
  const ask = () => call('/api/drive/spaces', { method: 'POST', headers: new Headers() })
  // Refused before the network: the single entry expected in `asked` at the end proves that this
  // call left none.
  await expect(ask()).rejects.toThrow('nobody is signed in')
  const kari = { baseUrl: ENVIRONMENTS.stage, me: 'kari@fjord.no' } as SavedAccount
  state.session = { version: 2, accounts: [kari], active: 0 }
  // The account is on stage and the upstream on dev, so an address taken from the wrong one would
  // show in `asked`.
  state.upstream = ENVIRONMENTS.dev
  await ask()
  expect(asked).toEqual([`${ENVIRONMENTS.stage}/api/drive/spaces from ${ENVIRONMENTS.stage}`])
})
