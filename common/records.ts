/** The records that cross the bridge between the pages and the desktop process. */

export type SavedAccount = {
  baseUrl: string
  me: string
  company: string
  createdAt: string
  /** Always empty: cookies live in the desktop process alone. */
  cookie: string
  apiOrigin: string
}

export type SavedSession = {
  version: 2
  /** 1 to 20 accounts. */
  accounts: SavedAccount[]
  /** Index of the active account. */
  active: number
}

export type BuildInfo = {
  version: string
  packaged: boolean
  sha: string | null
  shortSha: string | null
  dirty: boolean | null
  branch: string | null
  builtAt: string | null
}

export type UpdateState = { channel?: string; lastCheck?: string; lastResult?: string }
export type UpdateInfo = UpdateState & { packaged: boolean }

export type Appearance = 'system' | 'light' | 'dark'

export type ShellSettings = {
  zoom: number
  /** Null where no login item can be registered. */
  openAtLogin: boolean | null
  /** Null off macOS. */
  showInMenuBar: boolean | null
  screenshotToClipboard: boolean
}

export type NotificationData = {
  server_url?: string
  account_email?: string
  url?: string
  message_seq?: number
  conversation_id?: string
  notification_id?: string
}

export type NotificationPayload = {
  id?: string
  title?: string
  body?: string
  sound?: string
  data?: NotificationData
  conversationId?: string
}

export type NotificationAction = {
  id: string
  data: NotificationData
  action: 'open' | 'reply' | 'read'
  text: string
}

export type ScreenshotMode = 'selection' | 'window' | 'screen' | 'timed' | 'clipboard'
export type ScreenshotResult =
  | { ok: true; name: string; type: 'image/png'; bytes: Uint8Array; copied: boolean }
  | { ok: true; mode: 'clipboard'; copied: true }
  | { ok: false; reason: 'unsupported' | 'permission' | 'cancelled' | 'failed' }

export type PortalBounds = { x: number; y: number; width: number; height: number }
export type PortalState = {
  state: 'idle' | 'loading' | 'connect' | 'signing-in' | 'ready' | 'error' | 'connected'
  error: string
}

/** A seat in a meeting, as the chat window hands it over; the desktop process checks it. */
export type RoomSeat = Readonly<Record<string, unknown>>
export type RoomHandoff = Readonly<Record<string, unknown>>
