/**
 * A desktop platform that writes down what is asked of it and lets tests do what a person or the system would. It takes
 * the operating system's name, so that every system's branches run on any machine.
 */
import { EventEmitter } from 'node:events'
import type { MenuEntry, NotificationOptions, Platform, Rectangle } from '../platform.ts'
import { createFakeSessions } from './fakeSessions.ts'
import { createFakeStorage } from './fakeStorage.ts'

/**
 * `platform` goes to the code under test; the rest of the result is the test's side of it. `did`
 * tells what was asked, in order, and the fields of `system` are read at each call, so a change
 * counts from the next call on. `lock` is the answer to the request for the single instance lock.
 */
export function createFakePlatform({
  os = 'linux' as NodeJS.Platform,
  isPackaged = false,
  lock = true,
  /** The profile folder. */
  userData = '/profile',
  serve = (_request: Request): Response | Promise<Response> => new Response(),
} = {}) {
  // One log for the whole platform, and more than a record: `isVisible` below works out its answer
  // from it. A test that empties it also makes a hidden window visible again.
  const did: string[] = []
  // `void` drops the new length that `push` returns, so a fake method can have this call as its
  // whole body and still return nothing.
  const record = (what: string) => void did.push(what)
  const windows: FakeWindow[] = []
  const notifications: FakeNotification[] = []
  const views: FakeView[] = []
  // The entries of the application menu set last and of the context menu opened last; each new one
  // replaces the one before.
  const menus: { application: MenuEntry[]; context: MenuEntry[] } = { application: [], context: [] }
  /** What the system has and says; tests change it. */
  const system = {
    clipboard: '',
    opensAtLogin: false,
    hasTouchID: true,
    isPerson: true,
    takenKeys: [] as string[],
    screenPermission: 'granted',
    /** What the person answers in dialogs. */
    pressedButton: 0,
    pickedFolder: '',
    /** What can be captured, by the system's own ids. */
    sources: ['screen:1:0', 'window:2:0'],
  }
  // Filled by `ipcMain.handle` and read by `ask`. A second handler for a channel replaces the
  // first.
  const handlers = new Map<string, Handler>()
  let becomeReady = () => {}
  // The promise runs its function at once, so `becomeReady` is already the real resolver when it
  // is returned below. Until a test calls it, `whenReady` stays pending.
  const ready = new Promise<void>(resolve => (becomeReady = resolve))
  const { sessions, net } = createFakeSessions(serve)

  const app = Object.assign(new EventEmitter(), {
    isPackaged,
    commandLine: { getSwitchValue: () => userData },
    getVersion: () => '1.0.0',
    // A folder other than the profile is its name at the root: 'downloads' gives '/downloads'. As
    // `setPath` does nothing, the profile stays the one given as an option.
    getPath: (name: string) => (name === 'userData' ? userData : `/${name}`),
    setPath() {},
    setName() {},
    setAboutPanelOptions() {},
    setAppUserModelId() {},
    setAsDefaultProtocolClient: () => record('take links'),
    requestSingleInstanceLock: () => lock,
    whenReady: () => ready,
    quit: () => record('quit'),
    exit: (code: number) => record(`exit ${code}`),
    setBadgeCount: (count: number) => record(`badge ${count}`),
    dock: { setBadge: (text: string) => record(`dock "${text}"`) },
    getLoginItemSettings: () => ({ openAtLogin: system.opensAtLogin }),
    // Only noted: `system.opensAtLogin` keeps its value until the test changes it, as if the
    // system had yet to agree.
    setLoginItemSettings: () => record('ask for login item'),
  })

  class FakeWindow extends EventEmitter {
    zoom = 0
    fullScreen = false
    /**
     * An emitter apart from the window's own, so events of the page and of the window must be
     * emitted on the right one.
     */
    webContents = Object.assign(new EventEmitter(), {
      session: sessions.defaultSession,
      mainFrame: { url: 'zelto://app/index.html' },
      getURL: () => 'zelto://app/index.html',
      setWindowOpenHandler() {},
      getZoomLevel: () => this.zoom,
      getZoomFactor: () => 1.5,
      setZoomLevel: (level: number) => void (this.zoom = level),
      executeJavaScript: async (code: string, userGesture: boolean) => record(`run ${code} ${userGesture}`),
      // Only the first argument is kept, as JSON, so text stands in quotes: the command
      // 'screenshot' is noted as `send zelto:command "screenshot"`.
      send: (channel: string, ...args: unknown[]) => record(`send ${channel} ${JSON.stringify(args[0])}`),
    })
    constructor() {
      super()
      // In order of creation. Closing takes no window out, so `ask` goes on using the newest one
      // even after it has closed.
      windows.push(this)
    }
    async loadURL(url: string) {
      record(`load ${url}`)
    }
    show = () => record('show')
    focus = () => record('focus')
    /**
     * Goes straight to 'closed', without a 'close' event that a listener could prevent, and leaves
     * no trace in `did`.
     */
    close = () => void this.emit('closed')
    removeMenu = () => {}
    getContentSize = () => [1000, 700]
    contentView = { addChildView: () => record('add view'), removeChildView: () => record('remove view') }
    setParentWindow = () => {}
    showInactive = () => record('show behind')
    /**
     * The last of the three entries decides: 'show', 'hide', 'show behind' ends visible. With none
     * of them the window counts as visible. As the log is shared, hiding one window hides all of
     * them by this answer.
     */
    isVisible = () => did.findLast(what => ['show', 'show behind', 'hide'].includes(what)) !== 'hide'
    hide = () => {
      record('hide')
      this.emit('hide')
    }
    isDestroyed = () => false
    isMinimized = () => false
    isFullScreen = () => this.fullScreen
    /**
     * The request is noted at once, but `isFullScreen` changes only 20 ms later, and only leaving
     * emits an event. Code that must act after full screen has to wait for that event.
     */
    setFullScreen = (on: boolean) => {
      record(`full screen ${on}`)
      // The system takes its time.
      setTimeout(() => {
        this.fullScreen = on
        if (!on) this.emit('leave-full-screen')
      }, 20)
    }
    setContentProtection = (on: boolean) => record(`protect ${on}`)
    setOverlayIcon = (image: unknown, text: string) => record(`overlay ${image ? 'picture' : 'none'} "${text}"`)
  }

  class FakeView {
    webContents = Object.assign(new EventEmitter(), {
      loadURL: async (url: string) => record(`view ${url}`),
      // A test emits 'open' with an address on this view to act as a page that opens a window.
      // What the handler answers is dropped.
      setWindowOpenHandler: (handler: (details: { url: string }) => void) =>
        this.webContents.on('open', (url: string) => handler({ url })),
      isDestroyed: () => false,
      close() {},
    })
    constructor() {
      views.push(this)
    }
    /**
     * The list joins itself with commas, as in `bounds 0,0,800,600`.
     */
    setBounds = ({ x, y, width, height }: Rectangle) => record(`bounds ${[x, y, width, height]}`)
    setVisible() {}
  }

  class FakeNotification extends EventEmitter {
    static isSupported = () => true
    options: NotificationOptions
    constructor(options: NotificationOptions) {
      super()
      const { id = '', groupId = '' } = options
      // The longer of the two counts: 64 characters pass, 65 throw. It throws before the push
      // below, so a refused notification never appears in `notifications`.
      if (os === 'win32' && Math.max(id.length, groupId.length) > 64) throw new TypeError('id is too long')
      this.options = options
      notifications.push(this)
    }
    show = () => record(`notify ${this.options.id}`)
    close = () => record(`close ${this.options.id}`)
  }

  function buildMenu(entries: MenuEntry[]) {
    // Puts each entry before those of its submenu, at any depth. The lookup below thus finds
    // nested ones, and the first of two with the same id.
    const all = (items: MenuEntry[]): MenuEntry[] => items.flatMap(item => [item, ...all(item.submenu ?? [])])
    return {
      entries,
      // Gives the entry itself, not a copy, so a `checked` set on it can be seen in
      // `menus.application`.
      getMenuItemById: (id: string) => all(entries).find(entry => entry.id === id) ?? null,
      popup: () => void (menus.context = entries),
    }
  }

  // Any path gives a picture that isn't empty. Resizing keeps the path and forgets the size, so
  // branches for a missing picture don't run with it.
  const image = (path: string) => ({
    path,
    isEmpty: () => false,
    resize: () => image(path),
    toPNG: () => Buffer.from('png'),
    toDataURL: () => 'data:image/png;base64,',
    setTemplateImage() {},
  })
  const listSources = async () =>
    system.sources.map(id => ({ id, name: `Kilde ${id}`, thumbnail: image(''), appIcon: null }))
  const area = { workArea: { x: 0, y: 0, width: 1000, height: 800 } }
  const platform = {
    os,
    versions: { runtime: 'R 1', engine: 'E 1', script: 'S 1' },
    app,
    Window: FakeWindow,
    EmbeddedView: FakeView,
    session: sessions,
    desktopCapturer: { getSources: listSources },
    net,
    protocol: {
      registerSchemesAsPrivileged: () => record('declare schemes'),
      handle: (scheme: string) => record(`serve ${scheme}`),
    },
    ipcMain: { handle: (channel: string, handler: Handler) => void handlers.set(channel, handler) },
    safeStorage: createFakeStorage(),
    screen: { getPrimaryDisplay: () => area, getAllDisplays: () => [area] },
    nativeTheme: Object.assign(new EventEmitter(), { themeSource: 'system', shouldUseDarkColors: false }),
    dialog: {
      showErrorBox() {},
      showMessageBox: async ({ message }: { message: string }) => {
        record(`say ${message}`)
        // Answers without waiting, so a test sets `pressedButton` before the dialog opens.
        return { response: system.pressedButton }
      },
      // An empty `pickedFolder` means the person cancelled. The list then still holds one empty
      // path, so callers must look at `canceled` first.
      showOpenDialog: async () => ({ canceled: system.pickedFolder === '', filePaths: [system.pickedFolder] }),
      showSaveDialog: async () => ({ canceled: true, filePath: '' }),
    },
    shell: {
      openExternal: async (url: string) => record(`open ${url}`),
      openPath: async () => '',
      showItemInFolder: (path: string) => record(`reveal ${path}`),
    },
    Menu: {
      buildFromTemplate: buildMenu,
      setApplicationMenu: (menu: ReturnType<typeof buildMenu>) => void (menus.application = menu.entries),
    },
    createTray: () =>
      Object.assign(new EventEmitter(), {
        // With three unread messages this notes `tray "Zelto Chat · 3 uleste"`. The title beside
        // the icon leaves no entry.
        setToolTip: (text: string) => record(`tray "${text}"`),
        setTitle() {},
        setContextMenu() {},
        popUpContextMenu() {},
        setIgnoreDoubleClickEvents() {},
        destroy: () => record('remove tray'),
      }),
    nativeImage: { createFromPath: image, createFromBuffer: () => image('') },
    Notification: FakeNotification,
    clipboard: {
      readText: () => system.clipboard,
      writeText: (text: string) => void (system.clipboard = text),
      read: async () => [],
      // Keeps the types instead of the contents: a copied picture leaves the text 'image/png' on
      // the clipboard, and several types are joined by commas.
      write: async (items: { types: string[] }[]) => void (system.clipboard = items.flatMap(({ types }) => types).join()),
      clear: () => void (system.clipboard = ''),
    },
    ClipboardItem: class {
      types: string[]
      constructor(contents: Record<string, Blob>) {
        this.types = Object.keys(contents)
      }
    },
    updater: null,
    powerMonitor: new EventEmitter(),
    globalShortcut: {
      // Fails only for keys listed in `takenKeys`. The function for the key press isn't kept, so a
      // test can't press the key through here.
      register: (key: string) => !system.takenKeys.includes(key),
      unregisterAll: () => record('give keys back'),
    },
    ShareMenu: class {
      popup: () => void
      constructor({ urls }: { urls: string[] }) {
        this.popup = () => record(`share ${urls.join()}`)
      }
    },
    systemPreferences: {
      canPromptTouchID: () => system.hasTouchID,
      getMediaAccessStatus: () => system.screenPermission,
      // Rejects for anyone but the person, which the vault's `unlock` turns into false.
      promptTouchID: async () => {
        if (!system.isPerson) throw new Error('cancelled')
      },
    },
  }
  return {
    platform: platform as unknown as Platform,
    app,
    did,
    windows,
    notifications,
    views,
    menus,
    system,
    becomeReady,
    /** Asks the desktop process as the page in the newest window does. */
    async ask(channel: string, ...args: unknown[]): Promise<unknown> {
      // Needs a window to have been created. The frame passed along is the very `mainFrame` of
      // that sender, so the call comes from the page itself and not from a frame within it.
      const sender = windows.at(-1)!.webContents
      // A channel without a handler makes the returned promise reject.
      return handlers.get(channel)!({ sender, senderFrame: sender.mainFrame }, ...args)
    },
  }
}

type Handler = (event: unknown, ...args: unknown[]) => unknown
