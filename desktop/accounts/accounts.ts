/** Who is signed in on this machine, and everything that proves it: sessions, cookies and keys. */
import type { Log } from '../diagnostics/diagnostics.ts'
import type { Platform } from '../platform.ts'
import { createBrowserSignIn } from './browserSignIn.ts'
import { createCookieJars } from './cookieJars.ts'
import { createProtectedFiles } from './protectedFiles.ts'
import { createSecureKeys } from './secureKeys.ts'
import { createSeeding } from './seeding.ts'
import { createSessionKeeper, type Followers } from './session.ts'
import { createAccountsState } from './state.ts'

export type Accounts = ReturnType<typeof createAccounts>

export function createAccounts(options: {
  platform: Pick<Platform, 'session' | 'safeStorage'> & { shell: Pick<Platform['shell'], 'openExternal'> }
  /** The profile folder, which keeps the session and key files. */
  folder: string
  followers: Followers
  showWindow: () => void
  log: Log
}) {
  const { platform, folder, followers, showWindow, log } = options
  const state = createAccountsState()
  const jars = createCookieJars(platform.session)
  const files = createProtectedFiles(platform.safeStorage)
  const openBrowser = (url: string) => platform.shell.openExternal(url)
  const browserSignIn = createBrowserSignIn({ jars, state, openBrowser, showWindow })
  const seed = createSeeding({ jars, state })
  return {
    state,
    jars,
    browserSignIn,
    session: createSessionKeeper({
      folder,
      files,
      jars,
      state,
      seed,
      followers,
      cancelSignIn: browserSignIn.cancel,
      clearCache: () => platform.session.defaultSession.clearCache(),
      log,
    }),
    keys: createSecureKeys({ folder, files, log }),
    /** Whether this machine can keep a sign-in; the page accepts none otherwise. */
    remembers: files.available,
  }
}
