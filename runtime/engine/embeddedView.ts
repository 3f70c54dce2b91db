import { EventEmitter } from 'node:events'
import type {
  EmbeddedContents,
  EmbeddedEvents,
  EmbeddedView,
  MessageBoxOptions,
  Rectangle,
  WebContents,
} from '../../desktop/platform.ts'
import type { NetworkSession } from '../network/sessions.ts'
import { fromEngine, toEngine, type EngineCookie } from './engineCookies.ts'
import { preventable } from './events.ts'
import type { ViewInput } from './frameView.ts'
import { decidePermissions } from './permissions.ts'
import type { ViewEngine, ViewPage } from './viewEngine.ts'

/** The page above which a view lies. */
export type ViewParent = {
  placeView(id: number, bounds: Rectangle | null, input: (input: ViewInput) => void): void
  drawView(id: number, jpeg: string): Promise<void>
}

/** Asks the person something, and answers which button was pressed. */
export type Ask = (options: MessageBoxOptions) => Promise<{ response: number }>

let lastView = 0

/** A page of somebody else within a window: it runs in an engine of its own, and the window's page shows its pictures. */
export class PageView implements EmbeddedView {
  readonly webContents: ViewContents
  #id = ++lastView
  #parent: ViewParent | null = null
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 }
  #isVisible = true

  constructor(engine: ViewEngine, session: NetworkSession, ask: Ask) {
    this.webContents = new ViewContents(engine, session, ask, jpeg => this.#parent?.drawView(this.#id, jpeg))
  }

  setBounds(bounds: Rectangle): void {
    this.#bounds = bounds
    this.webContents.resize(bounds)
    this.#place()
  }

  setVisible(on: boolean): void {
    this.#isVisible = on
    this.#place()
  }

  attach(parent: ViewParent): void {
    this.#parent = parent
    this.#place()
  }

  detach(): void {
    this.#parent?.placeView(this.#id, null, () => {})
    this.#parent = null
  }

  #place(): void {
    const bounds = this.#isVisible ? this.#bounds : { ...this.#bounds, width: 0, height: 0 }
    this.#parent?.placeView(this.#id, bounds, input => this.webContents.use(input))
  }
}

type Question = { type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'; url: string; message: string }

type Paused = {
  requestId: string
  request: { url: string; headers: Record<string, string> }
  resourceType: string
  frameId: string
  redirectedRequestId?: string
}

class ViewContents extends EventEmitter<EmbeddedEvents> implements EmbeddedContents {
  #jar: NetworkSession
  #ask: Ask
  #page: Promise<ViewPage>
  #openWindow: (details: { url: string }) => unknown = () => {}
  /** Whether the next document is one that the desktop process asked for. */
  #isOurs = false
  #isDestroyed = false
  /** What the jar has of this view. */
  #kept: ReturnType<typeof fromEngine>[] = []
  #clearings: number

  constructor(
    engine: ViewEngine,
    session: NetworkSession,
    ask: Ask,
    draw: (jpeg: string) => Promise<void> | undefined,
  ) {
    super()
    this.#jar = session
    this.#clearings = session.cookies.clearings
    this.#ask = ask
    this.#page = engine.openPage(url => this.#openWindow({ url })).then(page => this.#instrument(page, draw))
    this.#page.catch(() => {})
  }

  async loadURL(url: string): Promise<void> {
    const { browser, browserContextId, session } = await this.#page
    const { check } = this.#jar.permissions
    const { origin } = new URL(url)
    await decidePermissions(browser, { origin, browserContextId }, (permission, details) =>
      check?.(this as unknown as WebContents, permission, origin, details) ?? false)
    const loaded = new Promise<void>((resolve, reject) => {
      session.on('Page.loadEventFired', resolve)
      void session.ended.then(() => reject(new Error('The view was closed')))
    })
    loaded.catch(() => {})
    this.#isOurs = true
    const { errorText } = await session.send<{ errorText?: string }>('Page.navigate', { url })
    if (errorText) throw new Error(`${errorText} (${url})`)
    await loaded
  }

  setWindowOpenHandler(handler: (details: { url: string }) => { action: 'deny' }): void {
    this.#openWindow = handler
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  close(): void {
    this.#isDestroyed = true
    this.#attempt(page => this.#keepCookies(page).finally(() => page.close()))
  }

  resize({ width, height }: Rectangle): void {
    if (width === 0 || height === 0) return
    const size = { width, height, deviceScaleFactor: 1, mobile: false }
    this.#attempt(({ session }) => session.send('Emulation.setDeviceMetricsOverride', size))
  }

  /** Does what the person did to the view's picture. */
  use({ method, params }: ViewInput): void {
    if (!method.startsWith('Input.')) return
    this.#attempt(({ session }) => session.send(method, params))
  }

  async #instrument(page: ViewPage, draw: (jpeg: string) => Promise<void> | undefined): Promise<ViewPage> {
    const { browser, browserContextId, session, targetId } = page
    session.on('Fetch.requestPaused', (paused: Paused) => {
      this.#pass(page, paused).catch(() => {})
    })
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === targetId && !frame.url.startsWith('about:')) this.emit('did-navigate', {}, frame.url)
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      this.emit('did-navigate-in-page', {}, url, frameId === targetId)
    })
    const keepCookies = () => void this.#keepCookies(page).catch(() => {})
    session.on('Page.loadEventFired', keepCookies)
    session.on('Network.responseReceivedExtraInfo', ({ headers }: { headers: Record<string, string> }) => {
      if (Object.keys(headers).some(name => name.toLowerCase() === 'set-cookie')) keepCookies()
    })
    session.on('Page.javascriptDialogOpening', (question: Question) => {
      const answer = (accept: boolean) => session.send('Page.handleJavaScriptDialog', { accept })
      this.#putToPerson(question).catch(() => false).then(answer).catch(() => {})
    })
    session.on('Inspector.targetCrashed', () => this.emit('render-process-gone'))
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      // The next picture comes once this one is drawn.
      const drawn = () => session.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
      void Promise.resolve(draw(data)).then(drawn, drawn)
    })
    const cookies = (await this.#jar.cookies.get({})).map(toEngine)
    await Promise.all([
      browser.send('Storage.setCookies', { cookies, browserContextId }),
      this.#keepCookies(page),
      session.send('Page.enable'),
      session.send('Inspector.enable'),
      session.send('Network.enable', { maxTotalBufferSize: 0 }),
      session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      session.send('Page.startScreencast', { format: 'jpeg', quality: 90 }),
    ])
    return page
  }

  /** This engine has no window to ask in, and the page stands still until it has an answer. */
  async #putToPerson({ type, url, message }: Question): Promise<boolean> {
    // Our box takes no text.
    if (type === 'prompt') return false
    const buttons = type === 'alert' ? ['OK'] : ['OK', 'Avbryt']
    const detail = type === 'beforeunload' ? 'Forlate siden? Det du har skrevet, kan gå tapt.' : message
    const { response } = await this.#ask({ message: new URL(url).host, detail, buttons, cancelId: buttons.length - 1 })
    return response === 0
  }

  /** Asks before the page goes elsewhere, and gives requests the headers of their session. */
  async #pass({ session, targetId }: ViewPage, paused: Paused): Promise<void> {
    const { requestId, request, resourceType, frameId, redirectedRequestId } = paused
    if (resourceType === 'Document' && frameId === targetId) {
      const isAsked = this.#isOurs && !redirectedRequestId
      this.#isOurs = false
      const event = preventable({ url: request.url })
      if (!isAsked) this.emit(redirectedRequestId ? 'will-redirect' : 'will-navigate', event)
      if (event.defaultPrevented) return session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    }
    const changed = this.#jar.changeHeaders(request.url, request.headers)
    const headers = Object.entries(changed).map(([name, value]) => ({ name, value }))
    await session.send('Fetch.continueRequest', { requestId, headers })
  }

  /** The jar is what stays when the view has gone. Once the app has emptied it, this view has no say in it. */
  async #keepCookies({ browser, browserContextId }: ViewPage): Promise<void> {
    const answer = await browser.send<{ cookies: EngineCookie[] }>('Storage.getCookies', { browserContextId })
    const jar = this.#jar.cookies
    if (jar.clearings !== this.#clearings) return
    const cookies = answer.cookies.map(fromEngine)
    const isThere = ({ url, name }: { url: string; name: string }) =>
      cookies.some(cookie => cookie.url === url && cookie.name === name)
    const gone = this.#kept.filter(cookie => !isThere(cookie))
    this.#kept = cookies
    await Promise.allSettled([
      ...gone.map(({ url, name }) => jar.remove(url, name)),
      ...cookies.map(cookie => jar.set(cookie)),
    ])
  }

  /** Does something with the page, unless it is gone by then. */
  #attempt(work: (page: ViewPage) => Promise<unknown>): void {
    this.#page.then(work).catch(() => {})
  }
}
