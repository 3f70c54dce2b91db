/**
 * The one table of what pages and the desktop process say to each other.
 * A page calls with these types; the desktop process receives every argument as `unknown` and checks it.
 */
import type {
  Appearance,
  BuildInfo,
  NotificationAction,
  NotificationPayload,
  PortalBounds,
  PortalState,
  RoomHandoff,
  RoomSeat,
  SavedSession,
  ScreenshotMode,
  ScreenshotResult,
  ShellSettings,
  UpdateInfo,
} from './records.ts'

/** Requests: a page asks, one handler in the desktop process answers. */
export type BridgeCalls = {
  'zelto:marivent:mount': (bounds: PortalBounds) => PortalState
  'zelto:marivent:resize': (bounds: PortalBounds) => boolean
  'zelto:marivent:close': () => void
  'zelto:marivent:signIn': () => boolean
  'zelto:mote:open': (url: string) => boolean
  'zelto:room:open': (seat: RoomSeat) => boolean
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
  'zelto:badge': (count: number) => true
  'zelto:download': (url: string, name: string) => boolean
  'zelto:screenshot:capture': (mode: ScreenshotMode) => ScreenshotResult
  'zelto:screenshot:settings': () => boolean
  'zelto:appearance': (value?: Appearance) => Appearance
  'zelto:screenshot:copyPref': (value?: boolean) => boolean
  'zelto:shell': (patch?: Partial<ShellSettings>) => ShellSettings
  'zelto:diagnostics:copy': () => true
  'zelto:logs:show': () => true
  'zelto:saveAs': (url: string, name: string) => boolean
  'zelto:copyImage': (url: string) => boolean
  'zelto:artifact:stage': (html: string, title: string) => string
  'zelto:artifact:release': (token: string) => boolean
  'zelto:artifact:connectKiro': () => unknown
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
  'zelto:artifact:event': { type: 'open' | 'saved'; fileId: string }
  'zelto:notification:action': NotificationAction
  'zelto:command': string
  'zelto:open-conversation': string
  'zelto:mote:closed': undefined
  'zelto:deeplink': string
}

type Call<C extends keyof BridgeCalls> = (...args: Parameters<BridgeCalls[C]>) => Promise<ReturnType<BridgeCalls[C]>>
/** Subscribes a handler and answers the function that removes exactly that handler. */
type Subscribe<E extends keyof BridgeEvents> = (handler: (value: BridgeEvents[E]) => void) => () => void

/** The object that a page finds as `window.zelto`. */
export type DesktopBridge = {
  apiOrigin: string
  platform: string
  mariventMount: Call<'zelto:marivent:mount'>
  mariventResize: Call<'zelto:marivent:resize'>
  mariventClose: Call<'zelto:marivent:close'>
  mariventSignIn: Call<'zelto:marivent:signIn'>
  onMariventState: Subscribe<'zelto:marivent:state'>
  openMeeting: Call<'zelto:mote:open'>
  openRoom: Call<'zelto:room:open'>
  closeRoom: Call<'zelto:room:close'>
  onRoomClosed: Subscribe<'zelto:room:closed'>
  roomHandoff: Call<'zelto:room:handoff'>
  roomLeave: Call<'zelto:room:leave'>
  onRoomCall: Subscribe<'zelto:room:call'>
  loadSession: Call<'zelto:session:load'>
  saveSession: Call<'zelto:session:save'>
  clearSession: Call<'zelto:session:clear'>
  setUpstream: Call<'zelto:setUpstream'>
  loadKeys: Call<'zelto:e2ee:load'>
  saveKeys: Call<'zelto:e2ee:save'>
  clearKeys: Call<'zelto:e2ee:clear'>
  signIn: Call<'zelto:signIn'>
  vaultCanUnlock: Call<'zelto:vault:canUnlock'>
  vaultUnlock: Call<'zelto:vault:unlock'>
  vaultClipboardClear: Call<'zelto:vault:clipboardClear'>
  vaultProtect: Call<'zelto:vault:protect'>
  onVaultLock: Subscribe<'zelto:vault:lock'>
  setBadge: Call<'zelto:badge'>
  download: Call<'zelto:download'>
  captureScreen: Call<'zelto:screenshot:capture'>
  openScreenshotSettings: Call<'zelto:screenshot:settings'>
  appearance: Call<'zelto:appearance'>
  screenshotCopyPref: Call<'zelto:screenshot:copyPref'>
  shellSettings: Call<'zelto:shell'>
  copyDiagnostics: Call<'zelto:diagnostics:copy'>
  showLogs: Call<'zelto:logs:show'>
  saveAs: Call<'zelto:saveAs'>
  copyImage: Call<'zelto:copyImage'>
  artifactStage: Call<'zelto:artifact:stage'>
  artifactRelease: Call<'zelto:artifact:release'>
  artifactConnectKiro: Call<'zelto:artifact:connectKiro'>
  onArtifactEvent: Subscribe<'zelto:artifact:event'>
  notify: Call<'zelto:notify'>
  dismissNotification: Call<'zelto:notification:dismiss'>
  notificationSettings: Call<'zelto:notification:settings'>
  share: Call<'zelto:share'>
  onNotificationAction: Subscribe<'zelto:notification:action'>
  onCommand: Subscribe<'zelto:command'>
  onOpenConversation: Subscribe<'zelto:open-conversation'>
  onMeetingClosed: Subscribe<'zelto:mote:closed'>
  onDeepLink: Subscribe<'zelto:deeplink'>
  deepLinkReady: Call<'zelto:deeplink:ready'>
  build: Call<'zelto:build'>
  updates: Call<'zelto:updates'>
  reportError: Call<'zelto:diagnostics:error'>
}
