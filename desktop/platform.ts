/**
 * The desktop platform as this process sees it: only the members that we call, under the names that Electron
 * gives them. Electron's own objects fit these types (`electron.ts` proves it), and so does `runtime/`.
 */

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
  'before-quit': []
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
  disableHardwareAcceleration(): void
  setAboutPanelOptions(options: { applicationName: string; applicationVersion: string; version: string }): void
  requestSingleInstanceLock(): boolean
  setAsDefaultProtocolClient(scheme: string): boolean
  setAppUserModelId(id: string): void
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

/** A cookie jar with its own network: `fetch` attaches and stores the jar's cookies, whatever the caller asks. */
export interface PlatformSession {
  readonly cookies: CookieJar
  /**
   * With `redirect: 'manual'` a real redirect rejects; its cookies are stored all the same.
   * Bodies are streamed both ways, and the answer's body arrives decoded.
   */
  fetch(url: string, init?: RequestInit & { duplex?: 'half' }): Promise<Response>
  clearStorageData(): Promise<void>
  setPermissionRequestHandler(
    handler: ((contents: WebContents, permission: string, answer: (allowed: boolean) => void) => void) | null,
  ): void
  setPermissionCheckHandler(
    handler: ((contents: WebContents | null, permission: string, origin: string) => boolean) | null,
  ): void
}

export interface PlatformSessions {
  readonly defaultSession: PlatformSession
  fromPartition(partition: string): PlatformSession
}

/** One low-level request, which can see a redirect without following it. */
export interface LowLevelRequest {
  setHeader(name: string, value: string): void
  end(): unknown
  abort(): void
  on(
    event: 'redirect',
    listener: (status: number, method: string, url: string, headers: Record<string, string[]>) => void,
  ): unknown
  on(event: 'response', listener: (response: unknown) => void): unknown
  on(event: 'error', listener: (error: Error) => void): unknown
}

export interface PlatformNet {
  request(options: {
    url: string
    method: string
    session: PlatformSession
    redirect: 'manual'
    credentials: 'include'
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
  'console-message': [event: { level: string | number; message: string; sourceId: string; lineNumber: number }]
  'render-process-gone': [event: unknown, details: { reason: string; exitCode: number }]
}

export interface WebContents extends Emitter<PageEvents> {
  readonly mainFrame: Frame
  getURL(): string
  send(channel: string, ...args: unknown[]): void
  isDestroyed(): boolean
  getZoomLevel(): number
  setZoomLevel(level: number): void
  setWindowOpenHandler(handler: (details: { url: string }) => { action: 'deny' }): void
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
  webPreferences?: {
    preload?: string
    sandbox?: boolean
    contextIsolation?: boolean
    nodeIntegration?: boolean
    backgroundThrottling?: boolean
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
  blur: []
}

export interface PlatformWindow extends Emitter<WindowEvents> {
  readonly webContents: WebContents
  /** Rejects when the page fails to load or the load is aborted. */
  loadURL(url: string): Promise<void>
  show(): void
  hide(): void
  focus(): void
  restore(): void
  close(): void
  maximize(): void
  isMinimized(): boolean
  isMaximized(): boolean
  isFullScreen(): boolean
  isDestroyed(): boolean
  getNormalBounds(): Rectangle
  setBackgroundColor(color: string): void
}

export type BridgeEvent = { readonly sender: WebContents; readonly senderFrame: Frame | null }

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
  readonly session: PlatformSessions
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
  readonly dialog: { showErrorBox(title: string, text: string): void }
  readonly shell: { openExternal(url: string): Promise<void> }
}
