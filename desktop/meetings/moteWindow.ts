/**
 * The workspace's own meeting page in a window of its own, signed in as the open account: another way into a call when
 * the app's room fails. The page is the server's, so it gets no bridge and may go nowhere else.
 */
import { accountId } from '../../common/account.ts'
import type { SavedAccount } from '../../common/records.ts'
import { accountPartition, type CookieJars } from '../accounts/cookieJars.ts'
import { readIdentity } from '../accounts/identity.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import { messageOf } from '../errors.ts'
import type { Platform, PlatformWindow } from '../platform.ts'
import { isExternalUrl } from '../policy.ts'
import { createRunner } from '../runner.ts'
import { isSameOrigin, moteNavigationAllowed, moteTarget } from './mote.ts'
import { configureMoteSession } from './moteSession.ts'
import { MEETING_BACKGROUND } from './roomWindow.ts'

export type MoteWindow = ReturnType<typeof createMoteWindow>

const IDENTITY_MS = 12_000

export function createMoteWindow(options: {
  platform: Pick<Platform, 'desktopCapturer' | 'Menu' | 'os' | 'Window'>
  icon: string
  jars: () => Pick<CookieJars, 'account'>
  /** The open account; another record after each save of the session. */
  account: () => SavedAccount | null
  onClosed: () => void
  openExternal: (url: string) => void
  log: Log
}) {
  const { platform, icon, jars, account, onClosed, openExternal, log } = options
  const run = createRunner()
  let open: { window: PlatformWindow; accountId: string } | null = null

  function closeMote(): void {
    const window = open?.window
    open = null
    if (window && !window.isDestroyed()) window.close()
  }

  /** Whether the account's cookies still are those of its person: a guest or somebody else would join in their name. */
  async function isHerself({ baseUrl, me }: SavedAccount, jar: ReturnType<CookieJars['account']>): Promise<boolean> {
    try {
      const { email, isGuest } = await readIdentity(jar, baseUrl, AbortSignal.timeout(IDENTITY_MS))
      return !isGuest && email === me.toLowerCase()
    } catch (error) {
      log('warning', `meeting window: who is signed in? ${messageOf(error)}`)
      return false
    }
  }

  async function openPage(raw: unknown): Promise<boolean> {
    const signedIn = account()
    const address = signedIn && moteTarget(raw, signedIn.baseUrl)
    if (!address) return false
    const jar = jars().account(signedIn)
    if (!(await isHerself(signedIn, jar)) || account() !== signedIn) return false
    if (open && open.accountId !== accountId(signedIn)) closeMote()
    if (open) {
      if (await load(open.window, address)) {
        open?.window.show()
        open?.window.focus()
        return open !== null
      }
      if (account() !== signedIn) return false
    }
    const window = createWindow(signedIn)
    open = { window, accountId: accountId(signedIn) }
    configureMoteSession(jar, window, signedIn, { platform, log })
    return load(window, address)
  }

  /** Closes the window when the page doesn't come. */
  async function load(window: PlatformWindow, address: string): Promise<boolean> {
    try {
      await window.loadURL(address)
      return open?.window === window
    } catch (error) {
      if (open?.window !== window) return false
      log('warning', `meeting window: ${messageOf(error)}`)
      closeMote()
      return false
    }
  }

  function createWindow(signedIn: SavedAccount): PlatformWindow {
    const window = new platform.Window({
      title: 'Møte · Zelto Chat',
      width: 1180,
      height: 780,
      minWidth: 480,
      minHeight: 400,
      icon,
      backgroundColor: MEETING_BACKGROUND,
      webPreferences: {
        partition: accountPartition(signedIn),
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
        backgroundThrottling: false,
        autoplayPolicy: 'no-user-gesture-required',
      },
    })
    window.removeMenu()
    const { webContents } = window
    // The platform asks nobody then: a page that wants to stay would keep the window, and the app from quitting.
    webContents.on('will-prevent-unload', event => event.preventDefault())
    webContents.setWindowOpenHandler(({ url }) => {
      openExternal(url)
      return { action: 'deny' }
    })
    for (const move of ['will-navigate', 'will-redirect'] as const) {
      webContents.on(move, event => {
        if (moteNavigationAllowed(event.url, signedIn.baseUrl)) return
        event.preventDefault()
        if (isExternalUrl(event.url) && !isSameOrigin(event.url, signedIn.baseUrl)) openExternal(event.url)
        // The server wants a login, which is the chat's own affair.
        else if (open?.window === window) closeMote()
      })
    }
    window.on('closed', () => {
      if (open?.window === window) open = null
      onClosed()
    })
    return window
  }

  return {
    /** Answers false when the window doesn't show this address. One at a time, or two calls would make two windows. */
    open: (raw: unknown): Promise<boolean> => run('open', () => openPage(raw)),
    close: closeMote,
    /** Closes the window of an account that isn't saved any more. */
    keepOnlyFor(accounts: readonly SavedAccount[]): void {
      if (open && !accounts.some(saved => accountId(saved) === open?.accountId)) closeMote()
    },
  }
}
