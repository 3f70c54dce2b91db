/**
 * The one table of what pages and the desktop process say to each other.
 * A page calls with these types; the desktop process receives every argument as `unknown` and checks it.
 */
import type {
  Appearance,
  BuildInfo,
  LinkedFolderStatus,
  NotificationAction,
  NotificationPayload,
  PortalBounds,
  PortalState,
  RoomHandoff,
  SavedSession,
  ScreenshotMode,
  ScreenshotResult,
  ShellSettings,
  UnsavedThing,
  UpdateInfo,
} from './records.ts'

/** The origin of the app's own pages, and the one that every server call of a page goes through. */
export const APP_ORIGIN = 'zelto://app'

/** On a call's answer: the target of a redirect that the page may not be sent to by the engine itself. */
export const FORWARDED_LOCATION = 'x-zelto-location'
/** On an answer that the desktop process gives in the server's place, which it can't reach. */
export const SERVER_UNREACHABLE = 'x-zelto-unreachable'
/** Saving the session fails so when the server doesn't confirm the login of the account that shall open. */
export const LOGIN_UNCONFIRMED = 'Innloggingen kunne ikke bekreftes. Logg inn på nytt.'
/** On a call without a body: the lent file that holds the bytes which `content-range` names. */
export const LENT_FILE = 'x-zelto-file'

/** Requests: a page asks, one handler in the desktop process answers. */
export type BridgeCalls = {
  'zelto:marivent:mount': (bounds: PortalBounds) => PortalState
  'zelto:marivent:resize': (bounds: PortalBounds) => boolean
  'zelto:marivent:close': () => void
  'zelto:marivent:signIn': () => boolean
  'zelto:mote:open': (url: string) => boolean
  'zelto:room:open': (seat: object) => boolean
  'zelto:room:close': () => true
  'zelto:room:handoff': () => RoomHandoff | null
  'zelto:room:leave': (reason?: string) => true
  'zelto:session:load': () => SavedSession | null
  'zelto:session:save': (session: SavedSession) => boolean
  'zelto:session:clear': () => true
  'zelto:setUpstream': (baseUrl: string) => true
  'zelto:e2ee:load': (account: string) => string | null
  'zelto:e2ee:save': (account: string, blob: string) => boolean
  'zelto:e2ee:clear': (account: string) => true
  'zelto:signIn': (baseUrl: string) => boolean
  'zelto:vault:canUnlock': () => boolean
  'zelto:vault:unlock': () => boolean
  'zelto:vault:clipboardClear': (text: string) => boolean
  'zelto:vault:protect': (on: boolean) => true
  /** Whether the page has something that is kept nowhere. The person is then asked before the page goes. */
  'zelto:unsaved': (on: boolean, what?: UnsavedThing) => true
  'zelto:badge': (count: number) => true
  'zelto:download': (url: string, name: string) => boolean
  /** Answers whether what the page saves from this address of its own is on the disk. */
  'zelto:download:page': (address: string) => boolean
  /** Answers the file's token for `LENT_FILE`; null, or a failure, where only the page can read it. */
  'zelto:file:lend': (file: File, lastModified: number) => string | null
  'zelto:file:takeBack': (token: string) => true
  /** Whoever asked for a screen to share has left, so nobody needs to choose one any more. */
  'zelto:screenShare:dismiss': () => true
  'zelto:screenshot:capture': (mode: ScreenshotMode) => ScreenshotResult
  'zelto:screenshot:settings': () => boolean
  'zelto:appearance': (value?: Appearance) => Appearance
  'zelto:screenshot:copyPref': (value?: boolean) => boolean
  'zelto:shell': (patch?: Partial<ShellSettings>) => ShellSettings
  'zelto:diagnostics:copy': () => true
  'zelto:logs:show': () => true
  'zelto:saveAs': (url: string, name: string) => boolean
  'zelto:copyImage': (url: string) => boolean
  /** By `secret`, our own script in the page is told from the page. */
  'zelto:artifact:stage': (html: string, title: string, secret: string) => string
  'zelto:artifact:release': (token: string) => boolean
  'zelto:artifact:connectKiro': () => { name: string }
  /** The screen on the wall that this page leads; null when none any more. */
  'zelto:tv:follow': (deviceId: string | null) => true
  /** No page asks for it yet. */
  'zelto:drive:linkedFolder': () => LinkedFolderStatus
  'zelto:notify': (notification: NotificationPayload) => boolean
  'zelto:notification:dismiss': (id: string) => true
  'zelto:notification:settings': () => boolean
  'zelto:share': (url: string) => boolean
  'zelto:deeplink:ready': () => number
  'zelto:build': () => BuildInfo
  'zelto:updates': (checkNow: boolean) => UpdateInfo
  'zelto:diagnostics:error': (error: { message: string; stack: string }) => true
}

/** Events: the desktop process tells a page. */
export type BridgeEvents = {
  'zelto:marivent:state': PortalState
  'zelto:room:closed': string | null
  'zelto:room:call': RoomHandoff
  'zelto:vault:lock': 'blur' | 'lock-screen' | 'suspend'
  'zelto:artifact:event': { type: 'open' | 'saved'; fileId?: string }
  'zelto:notification:action': NotificationAction
  'zelto:command': string
  'zelto:open-conversation': string
  'zelto:mote:closed': undefined
  'zelto:deeplink': string
}

/**
 * The functions of the object that a page finds as `window.zelto`, each with its channel. A name that begins with `on`
 * subscribes to an event; every other one is a request.
 */
export const BRIDGE_MEMBERS = {
  mariventMount: 'zelto:marivent:mount',
  mariventResize: 'zelto:marivent:resize',
  mariventClose: 'zelto:marivent:close',
  mariventSignIn: 'zelto:marivent:signIn',
  onMariventState: 'zelto:marivent:state',
  openMeeting: 'zelto:mote:open',
  openRoom: 'zelto:room:open',
  closeRoom: 'zelto:room:close',
  onRoomClosed: 'zelto:room:closed',
  roomHandoff: 'zelto:room:handoff',
  roomLeave: 'zelto:room:leave',
  onRoomCall: 'zelto:room:call',
  loadSession: 'zelto:session:load',
  saveSession: 'zelto:session:save',
  clearSession: 'zelto:session:clear',
  setUpstream: 'zelto:setUpstream',
  loadKeys: 'zelto:e2ee:load',
  saveKeys: 'zelto:e2ee:save',
  clearKeys: 'zelto:e2ee:clear',
  signIn: 'zelto:signIn',
  vaultCanUnlock: 'zelto:vault:canUnlock',
  vaultUnlock: 'zelto:vault:unlock',
  vaultClipboardClear: 'zelto:vault:clipboardClear',
  vaultProtect: 'zelto:vault:protect',
  onVaultLock: 'zelto:vault:lock',
  setUnsaved: 'zelto:unsaved',
  setBadge: 'zelto:badge',
  download: 'zelto:download',
  pageDownload: 'zelto:download:page',
  lendFile: 'zelto:file:lend',
  takeFileBack: 'zelto:file:takeBack',
  dismissScreenPicker: 'zelto:screenShare:dismiss',
  captureScreen: 'zelto:screenshot:capture',
  openScreenshotSettings: 'zelto:screenshot:settings',
  appearance: 'zelto:appearance',
  screenshotCopyPref: 'zelto:screenshot:copyPref',
  shellSettings: 'zelto:shell',
  copyDiagnostics: 'zelto:diagnostics:copy',
  showLogs: 'zelto:logs:show',
  saveAs: 'zelto:saveAs',
  copyImage: 'zelto:copyImage',
  artifactStage: 'zelto:artifact:stage',
  artifactRelease: 'zelto:artifact:release',
  artifactConnectKiro: 'zelto:artifact:connectKiro',
  followScreen: 'zelto:tv:follow',
  onArtifactEvent: 'zelto:artifact:event',
  notify: 'zelto:notify',
  dismissNotification: 'zelto:notification:dismiss',
  notificationSettings: 'zelto:notification:settings',
  share: 'zelto:share',
  onNotificationAction: 'zelto:notification:action',
  onCommand: 'zelto:command',
  onOpenConversation: 'zelto:open-conversation',
  onMeetingClosed: 'zelto:mote:closed',
  onDeepLink: 'zelto:deeplink',
  deepLinkReady: 'zelto:deeplink:ready',
  build: 'zelto:build',
  updates: 'zelto:updates',
  reportError: 'zelto:diagnostics:error',
} as const satisfies Record<string, keyof BridgeCalls | keyof BridgeEvents>

export type BridgeMember = keyof typeof BRIDGE_MEMBERS

type Call<C extends keyof BridgeCalls> = (...args: Parameters<BridgeCalls[C]>) => Promise<ReturnType<BridgeCalls[C]>>
/** Subscribes a handler and answers the function that removes exactly that handler. */
type Subscribe<E extends keyof BridgeEvents> = (handler: (value: BridgeEvents[E]) => void) => () => void

type BridgeFunctions = {
  [M in BridgeMember]: (typeof BRIDGE_MEMBERS)[M] extends infer C
    ? C extends keyof BridgeCalls
      ? Call<C>
      : C extends keyof BridgeEvents
        ? Subscribe<C>
        : never
    : never
}

/** What a page finds as `window.zelto`. */
export type DesktopBridge = BridgeFunctions & {
  /** `APP_ORIGIN` */
  apiOrigin: string
  /** The operating system: `darwin`, `win32` or `linux`. */
  platform: string
}
