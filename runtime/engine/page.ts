import type { ContextMenuParams, NotificationOptions, Rectangle } from '../../desktop/platform.ts'
import type { FrameView, ViewInput } from './frameView.ts'
import type { DrawnItem, MenuKey } from './menu.ts'
import type { MenuView } from './menuView.ts'
import type { NotificationEvent, NotificationView } from './notificationView.ts'
import type { Wire } from './wire.ts'

/** What a page's start script tells the desktop process. */
export type PageMessage =
  /** A file among the arguments travels as a `HeldFile`. */
  | { type: 'invoke'; call: number; channel: string; args: unknown[] }
  /** The page wants to open a window. */
  | { type: 'open'; url: string }
  /** The page wants to go elsewhere; it stays where it is until it is sent there. */
  | { type: 'navigate'; url: string }
  | { type: 'colorScheme'; dark: boolean }
  /** A right-click that the page has left to the desktop process. */
  | { type: 'contextMenu'; params: Omit<ContextMenuParams, 'misspelledWord' | 'dictionarySuggestions'> }
  /** The person chose an entry of a menu. */
  | { type: 'menuItem'; id: number }
  /** The page wants to capture the screen; it waits for the answer to `call`. */
  | { type: 'capture'; call: number; video: boolean; audio: boolean; userGesture: boolean }
  /** How much the page covers, in its own pixels. */
  | { type: 'size'; size: { width: number; height: number } }
  /** The person did something in a view above the page. */
  | { type: 'viewInput'; id: number; input: ViewInput }
  /** The capture has begun, or failed. */
  | { type: 'captured' }
  /** The person did something with a notification that the page shows. */
  | { type: 'notification'; id: number; event: NotificationEvent; text: string }

/** A picked file that the page holds until the desktop process has asked the engine where it lies. */
export type HeldFile = { heldFile: number }

/** What it is told. */
export type DesktopMessage =
  | { type: 'answer'; call: number; value: unknown }
  | { type: 'failure'; call: number; message: string }
  | { type: 'event'; channel: string; args: unknown[] }
  /** The application menu. */
  | { type: 'menuBar'; items: DrawnItem[]; keys: MenuKey[] }
  /** A menu for the place of the last right-click. */
  | { type: 'menu'; items: DrawnItem[] }
  | { type: 'unread'; count: number }
  | { type: 'notify'; id: number; options: NotificationOptions }
  | { type: 'dismiss'; id: number }
  /** Where a view lies above the page, in the page's pixels; null takes it away. */
  | { type: 'view'; id: number; bounds: Rectangle | null }
  | { type: 'viewPicture'; id: number; jpeg: string }

export type PageOptions = {
  /** The engine's binding to the desktop process: a global that the start script takes away. */
  binding: string
  /** The global under which the desktop process finds this page, with a name that no page can know. */
  receiver: string
  schemes: readonly string[]
  platform: string
  /** Lets a page of the development server call our schemes, which get no cookie from it. */
  admission: { origin: string; header: string; value: string } | null
}

/** What a desktop normally draws around its pages. */
export type PageViews = { menus: MenuView; notifications: NotificationView; frames: FrameView }

type Preload = (require: (name: string) => unknown, process: { platform: string }, module: object, exports: object) => void

/**
 * Runs in every document of a window before the document's own scripts: gives `preload` the modules it asks for, maps
 * the app's schemes to what the engine knows, and leaves every way out of the page to the desktop process.
 * Pages run this function from its text, so it uses nothing outside itself.
 */
export function installPage(options: PageOptions, wire: Wire, views: PageViews, preload: Preload): void {
  const { menus, notifications, frames } = views
  const globals = window as unknown as Record<string, unknown>
  const binding = globals[options.binding] as (text: string) => void
  delete globals[options.binding]
  // Frames inside a page (mails, artifacts, previews) get no way to the desktop process.
  if (window.top !== window) return

  const tell = (message: PageMessage) => binding(wire.encode(message))
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void; channel: string }>()
  let lastCall = 0
  let lastFile = 0

  function call(channel: string, message: (call: number) => PageMessage): Promise<unknown> {
    return new Promise((resolve, reject) => {
      tell(message(++lastCall))
      waiting.set(lastCall, { resolve, reject, channel })
    })
  }

  function createIpc() {
    type Listener = (event: object, ...args: unknown[]) => void
    const listeners = new Map<string, Listener[]>()
    const files = new Map<number, File>()
    const holdFile = (file: File): HeldFile => {
      files.set(++lastFile, file)
      return { heldFile: lastFile }
    }
    const releaseFile = (held: number) => {
      const file = files.get(held)
      files.delete(held)
      return file
    }

    const receive = (text: string) => {
      const message = wire.decode(text) as DesktopMessage
      if (message.type === 'event') {
        for (const listener of listeners.get(message.channel) ?? []) listener({}, ...message.args)
        return
      }
      if (message.type === 'menuBar') return menus.setBar(message.items, message.keys)
      if (message.type === 'menu') return menus.openHere(message.items, chooseMenuItem)
      if (message.type === 'unread') return showUnread(message.count)
      if (message.type === 'viewPicture') return frames.draw(message.id, message.jpeg)
      if (message.type === 'view') {
        const { id, bounds } = message
        return frames.place(id, bounds, {
          tell: input => tell({ type: 'viewInput', id, input }),
          takesKey: event => menus.press(event, chooseMenuItem),
        })
      }
      if (message.type === 'dismiss') return notifications.close(message.id)
      if (message.type === 'notify') {
        const { id, options: shown } = message
        return notifications.show(id, shown, (event, text = '') => tell({ type: 'notification', id, event, text }))
      }
      const asked = waiting.get(message.call)
      waiting.delete(message.call)
      if (message.type === 'answer') asked?.resolve(message.value)
      else asked?.reject(new Error(`Error invoking remote method '${asked.channel}': ${message.message}`))
    }
    Object.defineProperty(window, options.receiver, { value: Object.assign(receive, { releaseFile }) })

    return {
      invoke: (channel: string, ...args: unknown[]) =>
        call(channel, number => {
          const sent = args.map(arg => (arg instanceof File ? holdFile(arg) : arg))
          return { type: 'invoke', call: number, channel, args: sent }
        }),
      on: (channel: string, listener: Listener) =>
        void listeners.set(channel, [...(listeners.get(channel) ?? []), listener]),
      removeListener(channel: string, listener: Listener) {
        const known = listeners.get(channel) ?? []
        const index = known.indexOf(listener)
        if (index >= 0) listeners.set(channel, known.toSpliced(index, 1))
      },
    }
  }

  const chooseMenuItem = (id: number) => tell({ type: 'menuItem', id })

  /** Every desktop shows a window's title; few have a place for a badge. */
  function showUnread(count: number) {
    const title = document.title.replace(/^\(\d+\) /, '')
    document.title = count > 0 ? `(${count}) ${title}` : title
  }

  function offerMenus() {
    handleLast('keydown', event => {
      if (!event.defaultPrevented && menus.press(event, chooseMenuItem)) event.preventDefault()
    })
    handleLast('contextmenu', event => {
      if (event.defaultPrevented) return
      event.preventDefault()
      const params = menus.contextOf(event)
      if (params) tell({ type: 'contextMenu', params })
    })
  }

  function mapSchemes() {
    const own = new RegExp(`^(${options.schemes.join('|')})://([^/?#]*)`, 'i')
    const isOwn = (address: unknown) => own.test(String(address))
    const toEngine = (address: unknown) => String(address).replace(own, 'https://$2.$1.internal')
    const { admission } = options
    const pass = admission?.origin === location.origin ? admission : null

    const { fetch, Request, XMLHttpRequest } = window
    class MappedRequest extends Request {
      constructor(input: RequestInfo | URL, init?: RequestInit) {
        const own = isOwn(input)
        super(own ? toEngine(input) : input, own ? { ...init, credentials: 'include' } : init)
        if (own && pass) this.headers.set(pass.header, pass.value)
      }
    }
    window.Request = MappedRequest
    window.fetch = async (input, init) =>
      isOwn(input) ? fetch(new MappedRequest(input as string | URL, init)) : fetch(input, init)

    const open = XMLHttpRequest.prototype.open as (...args: unknown[]) => void
    XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, method: string, url: string | URL, ...rest: unknown[]) {
      open.call(this, method, toEngine(url), ...(rest.length ? rest : [true]))
      if (!isOwn(url)) return
      this.withCredentials = true
      if (pass) this.setRequestHeader(pass.header, pass.value)
    } as typeof XMLHttpRequest.prototype.open

    const setAttribute = Element.prototype.setAttribute
    Element.prototype.setAttribute = function (name, value) {
      setAttribute.call(this, name, name === 'src' ? toEngine(value) : value)
    }
    for (const { prototype } of [HTMLIFrameElement, HTMLImageElement, HTMLMediaElement]) {
      const src = Object.getOwnPropertyDescriptor(prototype, 'src')!
      Object.defineProperty(prototype, 'src', {
        ...src,
        set(value) {
          src.set!.call(this, toEngine(value))
        },
      })
    }
  }

  function leaveWaysOutToTheDesktop() {
    window.open = url => {
      tell({ type: 'open', url: new URL(url ?? 'about:blank', document.baseURI).href })
      return null
    }
    const openLinkElsewhere = (event: MouseEvent) => {
      const link = event.composedPath().find(target => target instanceof HTMLAnchorElement && target.href)
      if (event.defaultPrevented || !(link instanceof HTMLAnchorElement) || event.button === 2) return
      const stays = ['', '_self', '_top', '_parent'].includes(link.target.toLowerCase())
      if (stays && !event.ctrlKey && !event.shiftKey && event.button === 0) return
      event.preventDefault()
      tell({ type: 'open', url: link.href })
    }
    handleLast('click', openLinkElsewhere)
    handleLast('auxclick', openLinkElsewhere)

    const { navigation } = window as unknown as { navigation: EventTarget }
    navigation.addEventListener('navigate', event => {
      const { destination, navigationType, downloadRequest } = event as Event & {
        destination: { url: string; sameDocument: boolean }
        navigationType: string
        downloadRequest: string | null
      }
      if (destination.sameDocument || navigationType === 'reload' || downloadRequest !== null) return
      if (!event.cancelable) return
      event.preventDefault()
      tell({ type: 'navigate', url: destination.url })
    })

    // The desktop process decides whether the window closes. The engine only asks where this event is refused.
    addEventListener('beforeunload', event => event.preventDefault())

    // These keys open the engine's own windows and bars, which the app hasn't got, load the page again unasked, or lead
    // elsewhere. Ctrl+Shift+C copies in other programs, and would open the engine's tools.
    handleLast('keydown', event => {
      const { altKey, ctrlKey, shiftKey, key } = event
      const letters = shiftKey ? 'ntosupjhdfgrc' : 'ntosupjhdfgr'
      const isTaken = /^(F[357]|Browser(Back|Forward))$/.test(key)
        || (altKey && /^Arrow(Left|Right)$/.test(key))
        || (shiftKey && key === 'Escape')
        || (ctrlKey && !altKey && letters.includes(key.toLowerCase()))
      if (isTaken) event.preventDefault()
    })
    // The mouse's buttons for "back" and "forward" would lead a frame to where it was, wherever they are pressed.
    handleLast('mouseup', event => {
      if (event.button > 2) event.preventDefault()
    })
  }

  /** Calls `listener` after all of the page's own, which then don't see what it prevents. */
  function handleLast<K extends 'click' | 'auxclick' | 'contextmenu' | 'keydown' | 'mouseup'>(type: K, listener: (event: WindowEventMap[K]) => void) {
    const moveToEnd = () => {
      removeEventListener(type, listener)
      addEventListener(type, listener)
    }
    addEventListener(type, moveToEnd, true)
  }

  /** The engine takes what it is told to; whether and what, the desktop process decides first. */
  function askBeforeCapture() {
    if (!window.MediaDevices) return
    const capture = MediaDevices.prototype.getDisplayMedia
    MediaDevices.prototype.getDisplayMedia = async function ({ video = true, audio = false, ...options } = {}) {
      const { isActive: userGesture } = navigator.userActivation
      const wants = { video: Boolean(video), audio: Boolean(audio), userGesture }
      const allowed = await call('capture', number => ({ type: 'capture', call: number, ...wants }))
      if (!allowed) throw new DOMException('Permission denied', 'NotAllowedError')
      try {
        return await capture.call(this, { ...options, video, selfBrowserSurface: 'include' } as DisplayMediaStreamOptions)
      } finally {
        tell({ type: 'captured' })
      }
    }
  }

  function reportSize() {
    const report = () => tell({ type: 'size', size: { width: innerWidth, height: innerHeight } })
    addEventListener('resize', report)
    report()
  }

  function reportColorScheme() {
    const dark = matchMedia('(prefers-color-scheme: dark)')
    dark.addEventListener('change', () => tell({ type: 'colorScheme', dark: dark.matches }))
  }

  function expose(name: string, value: object) {
    Object.defineProperty(window, name, { value: Object.freeze(value), enumerable: true })
  }

  mapSchemes()
  offerMenus()
  leaveWaysOutToTheDesktop()
  reportColorScheme()
  reportSize()
  askBeforeCapture()

  const electron = { contextBridge: { exposeInMainWorld: expose }, ipcRenderer: createIpc() }
  const require = (name: string) => {
    if (name === 'electron') return electron
    throw new Error(`A sandboxed script can't require ${name}`)
  }
  const module = { exports: {} }
  preload(require, { platform: options.platform }, module, module.exports)
}
