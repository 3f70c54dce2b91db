import { useEffect, useRef, useState } from 'react'
import type { Environment } from '../chat-core/api/environments.ts'
import {
  createSmsSignIn,
  requestSmsCode,
  sessionEmailOrNull,
  SignInError,
  signInWithPassword,
} from '../chat-core/api/signIn.ts'
import type { ChatStore } from '../chat-core/chat/chatStore.ts'
import type { SignIn } from '../chat-ui/login/LoginScreen.tsx'
import { buildSignedInSession, envApiOrigin, getDesktopBridge } from './host.ts'

/** The roads into the app. Each ends with the chat store adopting the new account, which replaces the login screen. */
export function useSignIn(chat: ChatStore): SignIn {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [codeSent, setCodeSent] = useState(false)
  const signInWithSms = useRef(createSmsSignIn())
  const bridge = getDesktopBridge()
  // The login screen comes back for the next account, and begins anew then.
  useEffect(
    () =>
      chat.subscribe((state, before) => {
        if (state.adding === before.adding) return
        setError(null)
        setCodeSent(false)
      }),
    [chat],
  )

  async function run(fallback: string, action: () => Promise<void>) {
    setBusy(true)
    setError(null)
    try {
      await action()
    } catch (failure) {
      setError(isUnreachable(failure) ? 'Kunne ikke koble til Zelto. Prøv igjen.' : messageOf(failure) || fallback)
    } finally {
      setBusy(false)
    }
  }

  /** What was reached with a code counts no more. */
  function runAnew(fallback: string, action: () => Promise<void>) {
    signInWithSms.current = createSmsSignIn()
    return run(fallback, action)
  }

  /** Sign-in calls name no account, so the desktop process must know which environment they are for. */
  async function callsFor({ baseUrl }: Environment) {
    await bridge?.setUpstream(baseUrl)
    return { baseUrl: envApiOrigin(baseUrl) }
  }

  const adopt = (environment: Environment, email: string, cookie: string) =>
    chat.getState().adoptSession(buildSignedInSession(environment, email, cookie))

  return {
    busy,
    error,
    onPassword: (environment, email, password) =>
      void runAnew('innlogging feilet', async () => {
        const { me, cookie } = await signInWithPassword(await callsFor(environment), email, password)
        await adopt(environment, me, cookie)
      }),
    onSingleSignOn: bridge
      ? environment =>
          void runAnew('innlogging feilet', async () => {
            if ((await bridge.signIn(environment.baseUrl)) !== true) throw new Error('innloggingen ble avbrutt')
            const email = await sessionEmailOrNull({ baseUrl: envApiOrigin(environment.baseUrl) })
            if (!email) throw new Error('innloggingen ga ingen bruker')
            await adopt(environment, email, '')
          })
      : undefined,
    sms: {
      codeSent,
      onRequestCode: (environment, phone) =>
        void runAnew('kunne ikke sende kode', async () => {
          await requestSmsCode(await callsFor(environment), phone)
          setCodeSent(true)
        }),
      onSignIn: (environment, phone, code) =>
        void run('innlogging feilet', async () => {
          const { me, cookie } = await signInWithSms.current(await callsFor(environment), phone, code)
          await adopt(environment, me, cookie)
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

const messageOf = (failure: unknown) => (failure instanceof Error ? failure.message : '')

/** The server gave no answer or a broken one, and its words would mean nothing to the person. */
function isUnreachable(failure: unknown): boolean {
  return failure instanceof TypeError || (failure instanceof SignInError && failure.reason !== 'credentials')
}
