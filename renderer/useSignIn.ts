import { useEffect, useRef, useState } from 'react'
import type { Environment } from '../chat-core/api/environments.ts'
import {
  createSmsSignIn,
  requestSmsCode,
  sessionEmailOrNull,
  SignInError,
  signInWithPassword,
  type SignInContext,
} from '../chat-core/api/signIn.ts'
import { defaultTransport } from '../chat-core/api/transport.ts'
import type { ChatStore } from '../chat-core/chat/chatStore.ts'
import type { SignIn } from '../chat-ui/login/LoginScreen.tsx'
import { buildSignedInSession, envApiOrigin, getDesktopBridge } from './host.ts'

/** The roads into the app. Each ends with the chat store adopting the new account, which replaces the login screen. */
export function useSignIn(chat: ChatStore): SignIn {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [codeSent, setCodeSent] = useState(false)
  const signInWithSms = useRef(createSmsSignIn())
  /** Ended when the person leaves the login screen, so that a late answer opens nothing. */
  const underWay = useRef(new AbortController())
  const bridge = getDesktopBridge()
  // The login screen comes back for the next account, and begins anew then.
  useEffect(
    () =>
      chat.subscribe((state, before) => {
        if (state.adding === before.adding) return
        // When the account behind the screen has gone instead, the person still waits for the new one.
        if (before.adding && state.adoption === before.adoption) {
          underWay.current.abort()
          setBusy(false)
        }
        setError(null)
        setCodeSent(false)
      }),
    [chat],
  )

  async function run(fallback: string, action: (signal: AbortSignal) => Promise<void>) {
    const { signal } = (underWay.current = new AbortController())
    setBusy(true)
    setError(null)
    try {
      await action(signal)
    } catch (failure) {
      if (signal.aborted) return
      setError(isUnreachable(failure) ? 'Kunne ikke koble til Zelto. Prøv igjen.' : messageOf(failure) || fallback)
    } finally {
      if (!signal.aborted) setBusy(false)
    }
  }

  /** What was reached with a code counts no more. */
  function runAnew(fallback: string, action: (signal: AbortSignal) => Promise<void>) {
    signInWithSms.current = createSmsSignIn()
    return run(fallback, action)
  }

  /** Sign-in calls name no account, so the desktop process must know which environment they are for. */
  async function callsFor(environment: Environment, signal: AbortSignal) {
    await bridge?.setUpstream(environment.baseUrl)
    return contextOf(environment, signal)
  }

  const adopt = (environment: Environment, email: string, cookie: string) =>
    chat.getState().adoptSession(buildSignedInSession(environment, email, cookie))

  return {
    busy,
    error,
    onPassword: (environment, email, password) =>
      void runAnew('innlogging feilet', async signal => {
        const { me, cookie } = await signInWithPassword(await callsFor(environment, signal), email, password)
        await adopt(environment, me, cookie)
      }),
    onSingleSignOn: bridge
      ? environment =>
          void runAnew('innlogging feilet', async signal => {
            if ((await bridge.signIn(environment.baseUrl)) !== true) throw new Error('innloggingen ble avbrutt')
            const email = await sessionEmailOrNull(contextOf(environment, signal))
            if (!email) throw new Error('innloggingen ga ingen bruker')
            await adopt(environment, email, '')
          })
      : undefined,
    sms: {
      codeSent,
      onRequestCode: (environment, phone) =>
        void runAnew('kunne ikke sende kode', async signal => {
          await requestSmsCode(await callsFor(environment, signal), phone)
          setCodeSent(true)
        }),
      onSignIn: (environment, phone, code) =>
        void run('innlogging feilet', async signal => {
          const { me, cookie } = await signInWithSms.current(await callsFor(environment, signal), phone, code)
          await adopt(environment, me, cookie)
          if (signal.aborted) return
          signInWithSms.current = createSmsSignIn()
          setCodeSent(false)
        }),
      onReset() {
        setCodeSent(false)
        setError(null)
      },
    },
  }
}

/** Its calls fail once the signal has ended, and the sign-in with them. */
const contextOf = ({ baseUrl }: Environment, signal: AbortSignal): SignInContext => ({
  baseUrl: envApiOrigin(baseUrl),
  fetcher: (url, init) => defaultTransport(url, { ...init, signal }),
})

const messageOf = (failure: unknown) => (failure instanceof Error ? failure.message : '')

/** The server gave no answer or a broken one, and its words would mean nothing to the person. */
function isUnreachable(failure: unknown): boolean {
  return failure instanceof TypeError || (failure instanceof SignInError && failure.reason !== 'credentials')
}
