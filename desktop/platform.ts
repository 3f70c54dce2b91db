/**
 * The desktop platform as this process sees it: only the members that we call, under the names that Electron
 * gives them. Electron's own objects fit these types (`electron.ts` proves it), and so does `runtime/`.
 */
import type { Readable } from 'node:stream'

export type Rectangle = { x: number; y: number; width: number; height: number }

export type PlatformEvent = { preventDefault(): void; readonly defaultPrevented: boolean }

/** Event subscription with typed names; `E` maps an event's name to its listener's arguments. */
export interface Emitter<E extends { [K in keyof E]: unknown[] }> {
  on<K extends keyof E>(event: K, listener: (...args: E[K]) => void): unknown
  once<K extends keyof E>(event: K, listener: (...args: E[K]) => void): unknown
  removeListener<K extends keyof E>(event: K, listener: (...args: E[K]) => void): unknown
}

export type AppEvents = {
  'second-instance': [event: unknown, argv: string[]]
  'open-url': [event: PlatformEvent, url: string]
  'open-file': [event: PlatformEvent, path: string]
  activate: []
  'before-quit': [event: PlatformEvent]
  'will-quit': []
  quit: []
  'window-all-closed': []
}

export interface PlatformApp extends Emitter<AppEvents> {
  readonly isPackaged: boolean
  readonly commandLine: { getSwitchValue(name: string): string }
  getVersion(): string
  isReady(): boolean
  whenReady(): Promise<void>
  quit(): void
  exit(code?: number): void
  getPath(name: 'userData' | 'sessionData' | 'downloads' | 'home' | 'temp'): string
  setPath(name: 'userData', path: string): void
  setName(name: string): void
  setAboutPanelOptions(options: { applicationName: string; applicationVersion: string; version: string }): void
  requestSingleInstanceLock(): boolean
  setAsDefaultProtocolClient(scheme: string): boolean
  setAppUserModelId(id: string): void
  setBadgeCount(count: number): boolean
  /** Only on macOS. */
  readonly dock?: { setBadge(text: string): void }
  getLoginItemSettings(): { openAtLogin: boolean }
  setLoginItemSettings(settings: { openAtLogin: boolean }): void
}

export type CookieSameSite = 'unspecified' | 'no_restriction' | 'lax' | 'strict'

export type Cookie = {
  name: string
  value: string
  domain?: string
  hostOnly?: boolean
  path?: string
  secure?: boolean
  httpOnly?: boolean
  session?: boolean
  /** Seconds since the epoch. */
  expirationDate?: number
  sameSite: CookieSameSite
}

export type CookieDetails = Omit<Cookie, 'name' | 'value' | 'hostOnly' | 'session' | 'sameSite'> & {
  url: string
  name?: string
  value?: string
  sameSite?: CookieSameSite
}

export interface CookieJar {
  get(filter: { url?: string }): Promise<Cookie[]>
  set(details: CookieDetails): Promise<void>
  remove(url: string, name: string): Promise<void>
  flushStore(): Promise<void>
}

export type DownloadEvents = {
  done: [event: unknown, state: 'completed' | 'cancelled' | 'interrupted']
  /** An interrupted one may be taken up again by hand, as after a full disk, and has no end until it is cancelled. */
  updated: [event: unknown, state: 'progressing' | 'interrupted']
}

export interface DownloadItem extends Emitter<DownloadEvents> {
  getURL(): string
  /** Every address on the way, the one that was asked for first. */
  getURLChain(): string[]
  /** The name that the server or the address suggests. */
  getFilename(): string
  /** Counts only while the listener of `will-download` runs. */
  setSavePath(path: string): void
  cancel(): void
}

export type SessionEvents = { 'will-download': [event: unknown, item: DownloadItem] }

/** A cookie jar with its own network: `fetch` attaches and stores the jar's cookies, whatever the caller asks. */
export interface PlatformSession extends Emitter<SessionEvents> {
  readonly cookies: CookieJar
  /** The languages that `setSpellCheckerLanguages` takes; it fails on any other. */
  readonly availableSpellCheckerLanguages: string[]
  setSpellCheckerLanguages(languages: string[]): void
  addWordToSpellCheckerDictionary(word: string): boolean
  /** Starts a download, which `will-download` then tells of. */
  downloadURL(url: string): void
  /**
   * With `redirect: 'manual'` a real redirect rejects; its cookies are stored all the same. The answer's body arrives
   * decoded and piece by piece. What is sent is held in memory whole, also when it comes as a stream.
   */
  fetch(url: string, init?: RequestInit): Promise<Response>
  clearStorageData(): Promise<void>
  /** Forgets pictures and other answers that pages loaded by themselves. */
  clearCache(): Promise<void>
  setPermissionRequestHandler(
    handler:
      | ((
          contents: WebContents,
          permission: string,
          answer: (allowed: boolean) => void,
          details: { isMainFrame?: boolean; requestingUrl?: string; mediaTypes?: readonly string[] },
        ) => void)
      | null,
  ): void
  setPermissionCheckHandler(
    handler:
      | ((contents: WebContents | null, permission: string, origin: string, details: PermissionCheck) => boolean)
      | null,
  ): void
  /** For devices on a cable or over radio. */
  setDevicePermissionHandler(handler: (() => boolean) | null): void
  readonly webRequest: {
    /** Changes the headers with which pages ask for addresses of these patterns. */
    onBeforeSendHeaders(filter: { urls: string[] }, listener: HeaderListener): void
  }
  /** Answers pages that ask to capture the screen; with null they get nothing. */
  setDisplayMediaRequestHandler(
    handler: ((request: CaptureRequest, answer: (streams: CaptureStreams | null) => void) => void) | null,
    /** Where the system has a picker of its own, the handler may be spared. */
    options?: { useSystemPicker: boolean },
  ): void
}

export type HeaderListener = (
  details: { url: string; requestHeaders: Record<string, string> },
  next: (changed: { requestHeaders: Record<string, string> }) => void,
) => void
/** `requestingUrl` is the whole address, where `origin` may be no more than that. */
export type PermissionCheck = { requestingUrl?: string; mediaType?: string }

export type CaptureRequest = {
  /** Null when the asking frame is gone by now. A page's own frame has no parent. */
  readonly frame: { readonly parent: unknown } | null
  readonly securityOrigin: string
  readonly videoRequested: boolean
  readonly audioRequested: boolean
  /** Whether the person has just used the page. */
  readonly userGesture: boolean
}

/** A screen or a window that can be captured. */
export type CaptureSource = {
  /** Begins with `screen:` or `window:`. */
  id: string
  name: string
  thumbnail: PlatformImage
  appIcon: PlatformImage | null
}

export type CaptureStreams = { video: CaptureSource; audio?: 'loopback' }

export interface PlatformSessions {
  readonly defaultSession: PlatformSession
  fromPartition(partition: string): PlatformSession
}

/** One low-level request, which can see a redirect without following it and sends its body while that is written. */
export interface LowLevelRequest {
  /** Lets pieces go out as they are written. At least one must follow. */
  sendInPieces(): void
  setHeader(name: string, value: string): void
  /** `taken` hears when there is room for more. */
  write(piece: Buffer, encoding: undefined, taken: (error?: Error | null) => void): unknown
  end(): unknown
  abort(): void
  on(
    event: 'redirect',
    listener: (status: number, method: string, url: string, headers: Record<string, string[]>) => void,
  ): unknown
  on(event: 'response', listener: (response: LowLevelAnswer) => void): unknown
  on(event: 'error', listener: (error: Error) => void): unknown
  /** After an error or an end; an answer may still come. */
  on(event: 'close', listener: () => void): unknown
}

export type LowLevelAnswer = Readable & {
  statusCode: number
  statusMessage: string
  headers: Record<string, string | string[]>
}

export interface PlatformNet {
  request(options: {
    url: string
    method: string
    session: PlatformSession
    origin?: string
    redirect: 'manual'
    credentials: 'include'
    cache: 'no-store'
  }): LowLevelRequest
}

export type SchemePrivileges = {
  standard?: boolean
  secure?: boolean
  supportFetchAPI?: boolean
  stream?: boolean
  corsEnabled?: boolean
}

export interface PlatformProtocol {
  /** Must be called before the app is ready. */
  registerSchemesAsPrivileged(schemes: { scheme: string; privileges?: SchemePrivileges }[]): void
  handle(scheme: string, handler: (request: Request) => Response | Promise<Response>): void
}

export interface Frame {
  readonly url: string
}

export type PageEvents = {
  'did-finish-load': []
  'did-start-navigation': [details: { isMainFrame: boolean; isSameDocument: boolean }]
  'will-navigate': [event: PlatformEvent & { url: string }]
  'will-redirect': [event: PlatformEvent & { url: string }]
  'will-attach-webview': [event: PlatformEvent]
  /** The page asks to stay instead of loading again. Preventing that lets it go. */
  'will-prevent-unload': [event: PlatformEvent]
  /** `sourceId` is what the script says of itself; `frame` is who speaks. */
  'console-message': [
    event: { level: string | number; message: string; sourceId: string; lineNumber: number; frame: Frame | null },
  ]
  'render-process-gone': [event: unknown, details: { reason: string; exitCode: number }]
  'context-menu': [event: PlatformEvent, params: ContextMenuParams]
}

/** What lies under a right-click. */
export type ContextMenuParams = {
  /** Empty texts where there is none. */
  linkURL: string
  misspelledWord: string
  selectionText: string
  dictionarySuggestions: string[]
  isEditable: boolean
  editFlags: { canCut: boolean; canCopy: boolean; canPaste: boolean }
}

export interface WebContents extends Emitter<PageEvents> {
  readonly session: PlatformSession
  readonly mainFrame: Frame
  getURL(): string
  reload(): void
  send(channel: string, ...args: unknown[]): void
  /** With `userGesture` the page may for a moment do what it may only when somebody has used it. */
  executeJavaScript(code: string, userGesture: boolean): Promise<unknown>
  isDestroyed(): boolean
  getZoomLevel(): number
  getZoomFactor(): number
  setZoomLevel(level: number): void
  replaceMisspelling(word: string): void
  setWindowOpenHandler(handler: (details: { url: string }) => { action: 'deny' }): void
}

/** Part of what a window shows, above its page. */
export interface ChildView {
  /** In the window's own points. */
  setBounds(bounds: Rectangle): void
  setVisible(on: boolean): void
}

/** A page of somebody else within a window. */
export interface EmbeddedView extends ChildView {
  readonly webContents: EmbeddedContents
}

export type EmbeddedEvents = {
  'will-navigate': [event: PlatformEvent & { url: string }]
  'will-redirect': [event: PlatformEvent & { url: string }]
  'did-navigate': [event: unknown, url: string]
  'did-navigate-in-page': [event: unknown, url: string, isMainFrame: boolean]
  'render-process-gone': []
}

export interface EmbeddedContents extends Emitter<EmbeddedEvents> {
  loadURL(url: string): Promise<void>
  setWindowOpenHandler(handler: (details: { url: string }) => { action: 'deny' }): void
  isDestroyed(): boolean
  close(): void
}

export type EmbeddedViewOptions = {
  webPreferences: {
    partition: string
    sandbox: boolean
    contextIsolation: boolean
    nodeIntegration: boolean
    autoplayPolicy: 'no-user-gesture-required'
  }
}

export type WindowOptions = {
  title?: string
  x?: number
  y?: number
  width?: number
  height?: number
  minWidth?: number
  minHeight?: number
  icon?: string
  show?: boolean
  titleBarStyle?: 'default' | 'hiddenInset'
  trafficLightPosition?: { x: number; y: number }
  backgroundColor?: string
  minimizable?: boolean
  maximizable?: boolean
  fullscreenable?: boolean
  webPreferences?: {
    preload?: string
    sandbox?: boolean
    contextIsolation?: boolean
    nodeIntegration?: boolean
    /** Runs `preload` in frames within the page too. */
    nodeIntegrationInSubFrames?: boolean
    backgroundThrottling?: boolean
    /** The engine's PDF viewer counts as one. */
    plugins?: boolean
    /** The session whose cookies the page has, by the name under which `fromPartition` knows it. */
    partition?: string
    /** Whether sound and pictures play before the person has used the page. */
    autoplayPolicy?: 'no-user-gesture-required'
  }
}

export type WindowEvents = {
  'ready-to-show': []
  resize: []
  move: []
  maximize: []
  unmaximize: []
  close: [event: PlatformEvent]
  closed: []
  hide: []
  show: []
  /** Only on macOS, where that takes a moment. */
  'leave-full-screen': []
  blur: []
}

export interface PlatformWindow extends Emitter<WindowEvents> {
  readonly webContents: WebContents
  /** Rejects when the page fails to load or the load is aborted. */
  loadURL(url: string): Promise<void>
  show(): void
  /** Leaves the focus where it is. */
  showInactive(): void
  hide(): void
  focus(): void
  restore(): void
  close(): void
  maximize(): void
  removeMenu(): void
  /** Keeps this window above another one. */
  setParentWindow(parent: PlatformWindow | null): void
  isVisible(): boolean
  isMinimized(): boolean
  isMaximized(): boolean
  isFullScreen(): boolean
  setFullScreen(on: boolean): void
  isDestroyed(): boolean
  getNormalBounds(): Rectangle
  /** Width and height of what lies within its frame. */
  getContentSize(): number[]
  readonly contentView: { addChildView(view: ChildView): void; removeChildView(view: ChildView): void }
  setBackgroundColor(color: string): void
  /** Keeps the window out of screenshots and shared screens. */
  setContentProtection(on: boolean): void
  /** The small picture on the window's button in the taskbar; only Windows shows it. */
  setOverlayIcon(image: PlatformImage | null, description: string): void
}

/** One thing on the clipboard, in one or more formats. */
export interface ClipboardItem {
  readonly types: string[]
  /** A `Blob`, for a picture. */
  getType(type: 'image/png'): Promise<unknown>
}

export interface PlatformImage {
  /** Also the answer for a file that is missing or can't be decoded. */
  isEmpty(): boolean
  resize(size: { width: number; height: number }): PlatformImage
  toPNG(): Buffer
  toDataURL(): string
  setTemplateImage(on: boolean): void
}

export type MenuRole =
  | 'about' | 'services' | 'hide' | 'hideOthers' | 'unhide' | 'quit'
  | 'editMenu' | 'viewMenu' | 'windowMenu' | 'help'
  | 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'
  | 'reload' | 'resetZoom' | 'zoomIn' | 'zoomOut' | 'togglefullscreen' | 'toggleDevTools'
  | 'minimize' | 'close'

export type MenuEntry = {
  id?: string
  type?: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio'
  checked?: boolean
  enabled?: boolean
  accelerator?: string
  /** False: the key is shown, and somebody else acts on it. */
  registerAccelerator?: boolean
  submenu?: MenuEntry[]
  icon?: PlatformImage
  click?: () => void
  // Without words of ours the system's entries would speak English.
} & ({ role: MenuRole; label: string } | { role?: undefined; label?: string })

export interface PlatformMenu {
  getMenuItemById(id: string): { checked: boolean } | null
  /** Opens it where the pointer is. `callback` hears that it has closed, whatever was chosen. */
  popup(options?: { callback?: () => void }): void
}

export interface PlatformTray extends Emitter<{ click: []; 'right-click': [] }> {
  setToolTip(text: string): void
  /** The text beside the picture; only macOS shows it. */
  setTitle(text: string): void
  setContextMenu(menu: PlatformMenu | null): void
  popUpContextMenu(menu?: PlatformMenu): void
  setIgnoreDoubleClickEvents(on: boolean): void
  destroy(): void
}

export type NotificationOptions = {
  id?: string
  groupId?: string
  title: string
  body: string
  silent?: boolean
  hasReply?: boolean
  replyPlaceholder?: string
  actions?: { type: 'button'; text: string }[]
}

export interface PlatformNotification
  extends Emitter<{ show: []; failed: [event: unknown, error: string]; click: []; reply: [event: unknown, text: string]; action: [] }> {
  show(): void
  close(): void
}

export type BridgeEvent = { readonly sender: WebContents; readonly senderFrame: Frame | null }

/**
 * A file that the person has picked in a page, as it arrives with a call. Only the platform makes one, from what its
 * engine says: a page can't name a path. On Electron such a call fails.
 */
export class PickedFile {
  readonly path: string

  constructor(path: string) {
    this.path = path
  }
}

export interface PlatformIpc {
  handle(channel: string, listener: (event: BridgeEvent, ...args: unknown[]) => unknown): void
}

export interface SecureStorage {
  isEncryptionAvailable(): boolean
  encryptString(text: string): Buffer
  decryptString(bytes: Buffer): string
  /** Only on Linux; `basic_text` means that nothing is really encrypted. */
  getSelectedStorageBackend?(): string
}

/** Everything that the desktop process is handed. */
export interface Platform {
  /** The operating system: `darwin`, `win32` or `linux`. */
  readonly os: NodeJS.Platform
  /** Names and versions of the runtime, its browser engine and its script runtime, for the diagnostics. */
  readonly versions: { runtime: string; engine: string; script: string }
  readonly app: PlatformApp
  readonly Window: new (options: WindowOptions) => PlatformWindow
  readonly EmbeddedView: new (options: EmbeddedViewOptions) => EmbeddedView
  readonly session: PlatformSessions
  readonly desktopCapturer: {
    getSources(options: {
      types: ('screen' | 'window')[]
      thumbnailSize: { width: number; height: number }
      fetchWindowIcons: boolean
    }): Promise<CaptureSource[]>
  }
  readonly net: PlatformNet
  readonly protocol: PlatformProtocol
  readonly ipcMain: PlatformIpc
  readonly safeStorage: SecureStorage
  readonly screen: {
    getPrimaryDisplay(): { workArea: Rectangle }
    getAllDisplays(): { workArea: Rectangle }[]
  }
  readonly nativeTheme: Emitter<{ updated: [] }> & {
    themeSource: 'system' | 'light' | 'dark'
    readonly shouldUseDarkColors: boolean
  }
  readonly dialog: {
    showErrorBox(title: string, text: string): void
    showSaveDialog(window: PlatformWindow, options: SaveDialogOptions): Promise<{ canceled: boolean; filePath: string }>
    showOpenDialog(options: FolderDialogOptions): Promise<{ canceled: boolean; filePaths: string[] }>
    /** Answers the index of the pressed button, when the person has read it. */
    showMessageBox(options: MessageBoxOptions): Promise<{ response: number }>
  }
  readonly shell: {
    openExternal(url: string): Promise<void>
    /** Answers why it failed, or an empty text. */
    openPath(path: string): Promise<string>
    showItemInFolder(path: string): void
  }
  readonly Menu: {
    buildFromTemplate(entries: MenuEntry[]): PlatformMenu
    setApplicationMenu(menu: PlatformMenu | null): void
  }
  /** Null where the desktop has no place for such an item. */
  createTray(image: PlatformImage): PlatformTray | null
  readonly nativeImage: {
    createFromPath(path: string): PlatformImage
    createFromBuffer(bytes: Buffer): PlatformImage
  }
  readonly Notification: {
    new (options: NotificationOptions): PlatformNotification
    isSupported(): boolean
    /** Takes a notification out of the system's list, where the system offers that. */
    remove?(id: string): void
  }
  readonly clipboard: {
    readText(): string | Promise<string>
    writeText(text: string): void | Promise<void>
    read(): Promise<ClipboardItem[]>
    /** Puts all of them there together. */
    write(items: ClipboardItem[]): Promise<void>
    clear(): void | Promise<void>
  }
  readonly ClipboardItem: new (contents: Record<string, Blob>) => ClipboardItem
  /** Null where the system's own packages bring newer versions. */
  readonly updater: Updater | null
  readonly powerMonitor: Emitter<{ 'lock-screen': []; suspend: [] }>
  readonly globalShortcut: {
    /** False, or an exception, when another program has the key. */
    register(accelerator: string, pressed: () => void): boolean
    unregisterAll(): void
  }
  /** Only on macOS, as the next. */
  readonly ShareMenu: new (item: { urls: string[] }) => { popup(): void }
  readonly systemPreferences: {
    canPromptTouchID(): boolean
    promptTouchID(reason: string): Promise<void>
    /** `granted`, `denied`, `restricted` or `not-determined`. */
    getMediaAccessStatus(kind: 'screen'): string
  }
}

/** Looks for newer versions of the installed app, and fetches what it finds. */
export interface Updater
  extends Emitter<{ 'update-available': []; 'update-not-available': []; error: [error: Error] }> {
  setFeedURL(options: { url: string }): void
  getFeedURL(): string
  checkForUpdates(): void
}

export type MessageBoxOptions = {
  /** The window that it belongs to. */
  parent?: PlatformWindow | null
  type?: 'info' | 'question'
  message: string
  detail: string
  /** "OK" when there are none. */
  buttons?: string[]
  /** The button that Escape and closing the box stand for. */
  cancelId?: number
}

export type FolderDialogOptions = {
  /** As above. */
  parent?: PlatformWindow | null
  defaultPath: string
  properties: ('openDirectory' | 'createDirectory')[]
}

export type SaveDialogOptions = {
  defaultPath: string
  properties: ('createDirectory' | 'showOverwriteConfirmation')[]
}
