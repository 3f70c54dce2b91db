// @vitest-environment happy-dom
import { act } from 'react'
import { createRoot } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, expect, test, vi } from 'vitest'
import { environments } from '../chat-core/api/environments.ts'
import { INGRID, JONAS } from '../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../chat-core/chat/testing/office.ts'
import type { SignIn } from '../chat-ui/login/LoginScreen.tsx'
import { createSignInTransport } from '../workspace-server/testing/transport.ts'
import { useSignIn } from './useSignIn.ts'

const office = withWorkspace()
afterEach(() => vi.unstubAllGlobals())

test.each([
  '/api/auth/callback/password',
  '/api/auth/session',
])('a sign-in that is cancelled while %s is being answered opens nothing, and the next one does', async path => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
  const { people } = office.workspace
  const jonas = people.find(({ email }) => email === JONAS)!
  const other = people.find(({ email }) => ![INGRID, JONAS].includes(email))!
  const chat = await office.signIn(INGRID)
  const transport = createSignInTransport(office.workspace)
  let letGo = () => {}
  const goOn = new Promise<void>(done => (letGo = done))
  let late: Promise<unknown> | null = null
  vi.stubGlobal('fetch', (url: string, init: RequestInit) => {
    if (late || !url.endsWith(path)) return transport(url, init)
    const answer = goOn.then(() => transport(url, init))
    late = answer.catch(() => undefined)
    return answer
  })
  let signIn!: SignIn
  const Screen = () => {
    signIn = useSignIn(chat)
    return null
  }
  const root = createRoot(document.createElement('div'))
  await act(async () => root.render(<Screen />))
  const { beginAddAccount, cancelAddAccount } = chat.getState()
  const begin = (person: typeof jonas) =>
    act(async () => {
      beginAddAccount()
      signIn.onPassword(environments[0]!, person.email, person.password)
    })

  await begin(jonas)
  await vi.waitFor(() => expect(late).not.toBeNull())
  await act(async () => cancelAddAccount())
  expect(signIn).toMatchObject({ busy: false, error: null })
  await act(async () => {
    letGo()
    await late
  })
  await begin(other)
  await vi.waitFor(() => act(async () => expect(chat.getState().me).toBe(other.email)))
  expect(chat.getState().accounts.map(({ me }) => me)).toEqual([INGRID, other.email])
  expect(signIn).toMatchObject({ busy: false, error: null })
  await act(async () => root.unmount())
})
