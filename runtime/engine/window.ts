import { EventEmitter } from 'node:events'
import type { ChildView, MenuRole, PlatformWindow, Rectangle, WindowEvents, WindowOptions } from '../../desktop/platform.ts'
import type { ClosableWindow } from './app.ts'
import type { BlankPage } from './chromium.ts'
import type { PageView } from './embeddedView.ts'
import { preventable } from './events.ts'
import type { EngineWindow } from './helper.ts'
import { PageContents, type PageWorld } from './webContents.ts'

export type WindowWorld = PageWorld & {
  openPage(): Promise<BlankPage>
  /** Where a window goes that names no place. */
  workArea(): Rectangle
}

const DEFAULT_SIZE = { width: 800, height: 600 }

/**
 * One window of the engine. It is on the screen from its first moment, since a hidden one can't be had: hiding
 * minimises it, and `show` before the first page changes nothing that is seen.
 */
export class BrowserWindow extends EventEmitter<WindowEvents> implements PlatformWindow, ClosableWindow {
  readonly webContents: PageContents
  readonly closed: Promise<void>
  readonly contentView = {
    addChildView: (view: ChildView) => (view as PageView).attach(this.webContents),
    removeChildView: (view: ChildView) => (view as PageView).detach(),
  }
  #page: Promise<BlankPage>
  /** The engine's own number for this window, once it is open. */
  #id: number | undefined
  #bounds: Rectangle
  #state: EngineWindow['state'] = 'normal'
  #hasFocus = false
  #isClosing = false
  #isDestroyed = false

  constructor(world: WindowWorld, options: WindowOptions) {
    super()
    this.#bounds = placeOf(options, world.workArea())
    this.#page = world.openPage()
    this.#attempt(async ({ windowId }) => (this.#id = windowId))
    this.webContents = new PageContents(world, this.#page, options.webPreferences?.preload)
    this.webContents.mayClose = () => this.#mayClose()
    this.webContents.once('did-finish-load', () => this.emit('ready-to-show'))
    this.closed = this.#page.then(
      ({ session }) => session.ended,
      () => {},
    )
    void this.closed.then(() => {
      if (!this.#isClosing) this.#mayClose()
      this.#isDestroyed = true
      this.emit('closed')
    })
    const { x: left, y: top, width, height } = this.#bounds
    this.#setBounds({ left, top, width, height })
    if (options.icon) world.schemeServer.showIcon(options.icon)
    if (options.backgroundColor) this.setBackgroundColor(options.backgroundColor)
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.load(url)
  }

  show(): void {
    if (this.#state === 'minimized') this.restore()
    this.emit('show')
  }

  showInactive(): void {
    this.show()
  }

  hide(): void {
    this.#setBounds({ windowState: 'minimized' })
    this.#state = 'minimized'
    this.emit('hide')
  }

  focus(): void {
    this.#attempt(({ session }) => session.send('Page.bringToFront'))
  }

  restore(): void {
    this.#setBounds({ windowState: 'normal' })
    this.#state = 'normal'
  }

  maximize(): void {
    this.#setBounds({ windowState: 'maximized' })
  }

  close(): void {
    this.requestClose()
  }

  requestClose(): boolean {
    if (this.#isClosing || this.#isDestroyed) return true
    if (!this.#mayClose()) return false
    this.#attempt(page => page.close())
    return true
  }

  removeMenu(): void {
    this.webContents.removeMenu()
  }

  /** The newest window lies on top by itself. */
  setParentWindow(): void {}

  isVisible(): boolean {
    return this.#state !== 'minimized'
  }

  isMinimized(): boolean {
    return this.#state === 'minimized'
  }

  isMaximized(): boolean {
    return this.#state === 'maximized'
  }

  isFullScreen(): boolean {
    return this.#state === 'fullscreen'
  }

  setFullScreen(on: boolean): void {
    this.#setBounds({ windowState: on ? 'fullscreen' : 'normal' })
  }

  isDestroyed(): boolean {
    return this.#isDestroyed
  }

  getNormalBounds(): Rectangle {
    return { ...this.#bounds }
  }

  getContentSize(): number[] {
    const { size } = this.webContents
    const zoom = this.webContents.getZoomFactor()
    return [Math.round(size.width * zoom), Math.round(size.height * zoom)]
  }

  /** The colour that is seen until the page has drawn its own. */
  setBackgroundColor(color: string): void {
    const [r, g, b] = (color.match(/[\da-f]{2}/gi) ?? []).map(part => parseInt(part, 16))
    this.#attempt(({ session }) =>
      session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } }),
    )
  }

  /** No desktop here keeps a window out of pictures of its screen. */
  setContentProtection(): void {}

  /** Only Windows has these. */
  setOverlayIcon(): void {}

  get hasFocus(): boolean {
    return this.#hasFocus
  }

  /** Does what a standard entry of a menu says. */
  perform(role: MenuRole): void {
    const { webContents: contents } = this
    switch (role) {
      case 'undo':
      case 'redo':
      case 'cut':
      case 'copy':
      case 'paste':
      case 'selectAll':
        return contents.edit(role)
      case 'reload':
        return contents.reload()
      case 'resetZoom':
        return contents.setZoomLevel(0)
      case 'zoomIn':
        return contents.setZoomLevel(contents.getZoomLevel() + 0.5)
      case 'zoomOut':
        return contents.setZoomLevel(contents.getZoomLevel() - 0.5)
      case 'togglefullscreen':
        return this.setFullScreen(!this.isFullScreen())
      case 'minimize':
        return this.#setBounds({ windowState: 'minimized' })
      case 'close':
        return this.close()
    }
  }

  /** Takes note of what the person did to the window `changed`, which may be another one. */
  windowChanged(changed: EngineWindow): void {
    if (this.#id !== changed.id || this.#isDestroyed) return
    const { state, left, top, width, height } = changed
    const before = this.#state
    this.#state = state
    if (state === 'maximized' && before !== 'maximized') this.emit('maximize')
    if (state === 'normal' && before === 'maximized') this.emit('unmaximize')
    if (state !== 'normal') return
    const { x, y, width: oldWidth, height: oldHeight } = this.#bounds
    this.#bounds = { x: left, y: top, width, height }
    if (x !== left || y !== top) this.emit('move')
    if (oldWidth !== width || oldHeight !== height) this.emit('resize')
  }

  /** The window `windowId` has the focus now, or none of ours. */
  focusChanged(windowId: number | null): void {
    const hadFocus = this.#hasFocus
    this.#hasFocus = windowId !== null && windowId === this.#id
    if (hadFocus && !this.#hasFocus) this.emit('blur')
  }

  #mayClose(): boolean {
    const event = preventable({})
    this.emit('close', event)
    this.#isClosing = !event.defaultPrevented
    return this.#isClosing
  }

  #setBounds(bounds: object): void {
    this.#attempt(({ session, windowId }) => session.send('Browser.setWindowBounds', { windowId, bounds }))
  }

  /** Does something with the window, unless it is gone by then. */
  #attempt(work: (page: BlankPage) => Promise<unknown>): void {
    this.#page.then(work).catch(() => {})
  }
}

function placeOf({ x, y, width, height }: WindowOptions, area: Rectangle): Rectangle {
  const size = { width: width ?? DEFAULT_SIZE.width, height: height ?? DEFAULT_SIZE.height }
  const centre = (start: number, room: number, taken: number) => Math.round(start + Math.max(0, room - taken) / 2)
  return {
    x: x ?? centre(area.x, area.width, size.width),
    y: y ?? centre(area.y, area.height, size.height),
    ...size,
  }
}
