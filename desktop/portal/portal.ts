/**
 * The partner's portal inside the chat window: a view of its own above the page, on cookies of its own, without any
 * script or bridge of ours. The view comes and goes with the tab. A login that waits in the browser stays.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { PortalState, SavedAccount } from '../../common/records.ts'
import { emptyJar } from '../accounts/cookieJars.ts'
import { messageOf } from '../errors.ts'
import type { EmbeddedView, Platform, PlatformSession, PlatformWindow } from '../platform.ts'
import { endsAfter } from './deadline.ts'
import { createPortalLogin } from './login.ts'
import {
  portalAccountKey,
  portalBounds,
  portalNavigation,
  portalOrigin,
  portalPartition,
  portalPartitionPrefix,
} from './rules.ts'

export type Portal = ReturnType<typeof createPortal>

/**
 * Shown only when linking ends in 'no_access'; other failed links lead to the login without a
 * text.
 */
const NO_ACCESS =
  'Zelto-kontoen din har ikke tilgang til Marivent-portalen ennå. Be Marivent om tilgang, eller logg inn med Marivent-kontoen din.'
const SESSION_CHECK_MS = 12_000

/**
 * Keeps one view at most and one cookie jar per account key. mount() is the way in: it checks the
 * account, asks the portal whether the jar's session still holds, links or waits for a login if
 * not, and then opens the view. Each await may outlast the tab or the account, so revision is
 * compared after it before anything more is told or opened.
 */
export function createPortal(options: {
  platform: Pick<Platform, 'app' | 'EmbeddedView' | 'session' | 'shell'>
  window: () => PlatformWindow | null
  showWindow: () => void
  account: () => SavedAccount | null
  /** Whether the account's own session still belongs to its person. */
  verifyAccount: (account: SavedAccount) => Promise<boolean>
  grant: (account: SavedAccount, challenge: string, signal: AbortSignal) => Promise<Response>
  send: (state: PortalState) => void
}) {
  const { platform, window, showWindow, account, verifyAccount, grant, send } = options
  // The view on display and whose it is. It is set before the page loads, so that close() can also
  // take away a view that is still loading.
  let shown: { view: EmbeddedView; accountKey: string } | null = null
  let status: PortalState['state'] = 'idle'
  /** Raised by everything that makes a mount under way old news. */
  let revision = 0
  // Aborts the requests of a mount when the view closes. An aborted controller can't be used
  // again, so close() puts a new one in its place.
  let leaving = new AbortController()
  // Entries stay for as long as the portal does, so the handlers of a session are set just once.
  const jars = new Map<string, { partition: string; session: PlatformSession }>()

  const login = createPortalLogin({
    account,
    // Throws for a key without a jar, so openJar() must have run for the account before the login
    // asks.
    jarOf: accountKey => jars.get(accountKey)!.session,
    openBrowser: url => platform.shell.openExternal(url),
    grant,
    status: () => status,
    tell,
    isShown: () => shown !== null || ['ready', 'connected', 'loading'].includes(status),
    raise: showWindow,
  })

  // Stores the state before sending it, and returns the very news it sent, so mount() can answer
  // its caller with the same words.
  function tell(state: PortalState['state'], error = ''): PortalState {
    status = state
    const news = { state, error }
    send(news)
    return news
  }

  async function mount(bounds: unknown): Promise<PortalState> {
    const signedIn = account()
    if (!signedIn || !window()) return refused('Logg inn i Zelto Chat først.')
    const origin = portalOrigin(signedIn.baseUrl)
    if (!origin) return refused('Marivent er ikke tilgjengelig i dette miljøet.')
    const accountKey = portalAccountKey(signedIn)
    // A view of another account must go before the check below, which would otherwise just move it
    // and leave the wrong person's chat on display.
    if (shown && shown.accountKey !== accountKey) close()
    login.keepOnlyFor(accountKey)
    if (shown) {
      resize(bounds)
      return { state: status, error: '' }
    }
    // Taken after the possible close() above, which raises the number too. A later mount or close
    // raises it again, and this one then counts as outdated.
    const mine = ++revision
    const isCurrent = () => revision === mine
    // Held on to here because close() replaces the controller; reading it later could give a
    // signal that was never aborted.
    const { signal } = leaving
    const jar = openJar(signedIn, origin)
    tell('loading')
    try {
      const isVerified = await verifyAccount(signedIn)
      const open = account()
      if (!isVerified || !isCurrent() || !open || portalAccountKey(open) !== accountKey) {
        return refused('Innloggingen er endret. Åpne chatten på nytt.')
      }
      const session = await jar.fetch(`${origin}/api/auth/me`, {
        cache: 'no-store',
        signal: endsAfter(SESSION_CHECK_MS, signal),
      })
      // Only the status matters, so the unread body is dropped instead of holding the connection.
      void session.body?.cancel()
      if (!isCurrent()) return { state: 'idle', error: '' }
      if (session.status === 401 || session.status === 403) {
        // While a login waits in the browser, no second one is attempted through the workspace;
        // the page goes on showing that it waits.
        if (login.isWaiting(accountKey)) return tell('signing-in')
        const linked = await login.link(signedIn, origin, signal)
        if (!isCurrent()) return { state: 'idle', error: '' }
        // Only 'connected' goes on to the view, because the jar then holds a session.
        if (linked !== 'connected') return tell('connect', linked === 'no_access' ? NO_ACCESS : '')
      } else if (!session.ok) throw new Error('Marivent svarte ikke. Prøv igjen.')
      await openView(portalPartition(signedIn), accountKey, origin, bounds)
      return isCurrent() ? tell('ready') : { state: status, error: '' }
    } catch (error) {
      // Closing aborts the requests, which lands here as an error. It is no failure to show, so
      // the present state is returned without telling the page.
      if (!isCurrent()) return { state: status, error: '' }
      // Must come before tell(), since close() sets the state to idle. It also removes a view
      // whose page failed to load.
      close()
      return tell('error', messageOf(error) || 'Kunne ikke åpne Marivent.')
    }
  }

  async function openView(partition: string, accountKey: string, origin: string, bounds: unknown): Promise<void> {
    const view = new platform.EmbeddedView({
      webPreferences: {
        partition,
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
        autoplayPolicy: 'no-user-gesture-required',
      },
    })
    const { webContents } = view
    shown = { view, accountKey }
    // Compares the view itself, so late events of a view that has been replaced or closed change
    // nothing.
    const isShown = () => shown?.view === view
    // A redirect by the server doesn't raise will-navigate, so both events are needed to keep the
    // view on the portal.
    for (const move of ['will-navigate', 'will-redirect'] as const) {
      webContents.on(move, event => portalNavigation(event.url, origin) || event.preventDefault())
    }
    // No second window ever opens. An address on the portal loads in this view instead, and any
    // other is dropped.
    webContents.setWindowOpenHandler(({ url }) => {
      if (portalNavigation(url, origin)) webContents.loadURL(url).catch(() => {})
      return { action: 'deny' }
    })
    // There the portal asks who comes: its session has ended.
    const arrive = (url: string) => {
      if (!isShown() || !portalNavigation(url, origin) || new URL(url).pathname !== '/') return
      close()
      tell('connect')
    }
    webContents.on('did-navigate', (_event, url) => arrive(url))
    // Frames report such moves too, and only the main frame tells where the portal itself is.
    webContents.on('did-navigate-in-page', (_event, url, isMainFrame) => isMainFrame && arrive(url))
    webContents.on('render-process-gone', () => {
      if (!isShown()) return
      close()
      tell('error', 'Marivent-chatten stoppet. Prøv igjen.')
    })
    window()?.contentView.addChildView(view)
    resize(bounds)
    // A failed load rejects, and mount() turns that into the error state.
    await webContents.loadURL(`${origin}/chat`)
  }

  function resize(raw: unknown): boolean {
    const parent = window()
    if (!parent) return false
    // The page counts in pixels of its own.
    const zoom = parent.webContents.getZoomFactor()
    // With a zoom of 1.5, an x of 100 becomes 150. Anything but a finite number, numeric text
    // included, becomes null, and portalBounds then rejects the whole place.
    const scaled = Object.entries(raw ?? {}).map(([name, value]) => [name, Number.isFinite(value) ? value * zoom : null])
    const bounds = portalBounds(Object.fromEntries(scaled), parent.getContentSize())
    if (!bounds) return false
    shown?.view.setBounds(bounds)
    // A page hides the view by giving it a place without width or height.
    shown?.view.setVisible(bounds.width > 0 && bounds.height > 0)
    return true
  }

  /** Takes the view away, which also ends its microphone. */
  function close(): void {
    // Comes first, so that a mount woken by the abort below already finds itself outdated.
    revision += 1
    leaving.abort()
    leaving = new AbortController()
    status = 'idle'
    const view = shown?.view
    // Cleared before the view is removed, so events raised by its removal no longer count as
    // coming from the shown view.
    shown = null
    if (!view) return
    window()?.contentView.removeChildView(view)
    if (!view.webContents.isDestroyed()) view.webContents.close()
  }

  /** The portal's cookies for one person in one company. */
  function openJar(signedIn: SavedAccount, origin: string): PlatformSession {
    const accountKey = portalAccountKey(signedIn)
    const known = jars.get(accountKey)
    if (known) return known.session
    const partition = portalPartition(signedIn)
    const session = platform.session.fromPartition(partition)
    jars.set(accountKey, { partition, session })

    // Grants something only to the shown view, only while its account is still the open one, and
    // only for an address on the portal. A missing address becomes an empty text, which isn't a
    // URL and is refused.
    const mayUse = (contents: unknown, permission: string, url: string | undefined, media: readonly unknown[]) => {
      const open = account()
      const isOurs = shown !== null && contents === shown.view.webContents && shown.accountKey === accountKey
      if (!isOurs || !open || portalAccountKey(open) !== accountKey || !portalNavigation(url ?? '', origin)) return false
      return permission === 'clipboard-sanitized-write' || (permission === 'media' && !media.includes('video'))
    }
    session.setPermissionRequestHandler((contents, permission, answer, { requestingUrl, mediaTypes = [] }) =>
      answer(mayUse(contents, permission, requestingUrl, mediaTypes)),
    )
    session.setPermissionCheckHandler((contents, permission, asking, { mediaType }) =>
      mayUse(contents, permission, asking, [mediaType]),
    )
    session.setDevicePermissionHandler(() => false)
    // Marks requests to the portal's own origin only. Electron keeps a single listener for this
    // event per session, so another one set on it would replace this.
    session.webRequest.onBeforeSendHeaders({ urls: [`${origin}/*`] }, ({ requestHeaders }, next) =>
      next({ requestHeaders: { ...requestHeaders, 'X-Zelto-Surface': 'chat' } }),
    )
    return session
  }

  /** Every partition of a person: also of companies that an earlier run has opened. */
  async function partitionsOf(person: SavedAccount): Promise<Set<string>> {
    const prefix = portalPartitionPrefix(person)
    const folder = join(platform.app.getPath('sessionData'), 'Partitions')
    // The folder doesn't exist before a partition has been stored, which counts as nothing left.
    const left = await readdir(folder).catch(() => [])
    // The rest of the name must be exactly the 64 hex digits of a SHA-256 hash, here that of the
    // company.
    const isTheirs = (name: string) => name.startsWith(prefix) && /^[\da-f]{64}$/.test(name.slice(prefix.length))
    // One partition can turn up in all three sources; the set makes sure it is cleared once.
    return new Set([
      portalPartition(person),
      ...[...jars.values()].map(jar => jar.partition).filter(name => name.startsWith(`persist:${prefix}`)),
      ...left.filter(isTheirs).map(name => `persist:${name}`),
    ])
  }

  return {
    mount,
    resize,
    close,
    signIn: login.signIn,
    /** Takes the link with which a browser ends a login. */
    acceptReturn: (link: string) => void login.accept(link),
    /** Ends the login and the view: the account is going, or the app. */
    end(): void {
      login.cancel()
      close()
    },
    /** Tells a mounted panel that the account behind it is another one. */
    accountChanged: () => void tell('connected'),
    /** The window is back, and its page may want the view back too. */
    resume(): void {
      // Any other state means that a mount, a view or a login is already being shown, and this
      // must not overwrite it.
      if (status !== 'idle') return
      const open = account()
      tell(open && login.isWaiting(portalAccountKey(open)) ? 'signing-in' : 'connected')
    },
    /** Forgets every login of this person at the portal. */
    async forget(person: SavedAccount): Promise<void> {
      if (!portalOrigin(person.baseUrl)) return
      const accountKey = portalAccountKey(person)
      // The login and the view go before the jars are emptied, because either could still write
      // cookies into them.
      await login.forget(accountKey)
      if (shown?.accountKey === accountKey) close()
      for (const partition of await partitionsOf(person)) {
        await emptyJar(platform.session.fromPartition(partition))
      }
    },
  }
}

/**
 * Answers the caller alone: the stored state stays as it was and nothing is sent to the page.
 */
const refused = (error: string): PortalState => ({ state: 'error', error })
