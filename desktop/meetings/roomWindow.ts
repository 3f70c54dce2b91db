/** The meeting in a window of its own, so that it takes nothing away from the chats. One meeting at a time. */
import { join } from 'node:path'
import { APP_ORIGIN } from '../../common/bridge.ts'
import type { RoomHandoff, SavedAccount } from '../../common/records.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import { messageOf } from '../errors.ts'
import type { Platform, PlatformWindow, WebContents } from '../platform.ts'
import { keepToPage, roomPageAllowed } from '../window/pageTrust.ts'
import { lastPlace, trackWindow } from '../window/windowState.ts'
import { roomHandoff, roomSeat } from './roomSeat.ts'

export type RoomWindow = ReturnType<typeof createRoomWindow>

type Opened = { window: PlatformWindow; handoff: RoomHandoff; loaded: Promise<boolean> }

export const MEETING_BACKGROUND = '#152022'
const DEFAULT_SIZE = { width: 1100, height: 720 }
const LONGEST_REASON = 300

export function createRoomWindow(options: {
  platform: Pick<Platform, 'screen' | 'Window'>
  /** The same bridge script as in the chat window. */
  preload: string
  icon: string
  /** The folder that remembers the window's place. */
  profile: string
  devServer: string | null
  /** The open account. */
  account: () => SavedAccount | null
  /** Called once for each window that has shown a meeting, with the room's last word. */
  onClosed: (reason: string | null) => void
  openExternal: (url: string) => void
  log: Log
}) {
  const { platform, preload, icon, profile, devServer, account, onClosed, openExternal, log } = options
  let open: Opened | null = null

  /** From here on the window is nobody's, and its end no news. */
  function letGo({ window }: Opened): void {
    open = null
    if (!window.isDestroyed()) window.close()
  }

  function close(reason?: string): void {
    if (!open) return
    letGo(open)
    // At once: by the time that the window is gone, the person may be in the next meeting.
    onClosed(reason?.slice(0, LONGEST_REASON) || null)
  }

  function createWindow(): PlatformWindow {
    const stateFile = join(profile, 'room-window-state.json')
    const { maximized, ...bounds } = lastPlace(stateFile, platform.screen, DEFAULT_SIZE)
    const window = new platform.Window({
      title: 'Møte · Zelto Chat',
      ...bounds,
      minWidth: 480,
      minHeight: 400,
      icon,
      show: false,
      backgroundColor: MEETING_BACKGROUND,
      webPreferences: {
        preload,
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
        // The others see the person move while they look at their chats.
        backgroundThrottling: false,
        // Whoever answered has pressed a button, but in the other window.
        autoplayPolicy: 'no-user-gesture-required',
      },
    })
    window.removeMenu()
    if (maximized) window.maximize()
    trackWindow(window, stateFile)
    window.once('ready-to-show', () => window.show())
    keepToPage(window.webContents, url => roomPageAllowed(url, devServer), openExternal)
    return window
  }

  async function load(window: PlatformWindow): Promise<boolean> {
    try {
      await window.loadURL(`${devServer ?? APP_ORIGIN}/call.html`)
      return open?.window === window
    } catch (error) {
      // Closed while it was loading: that has been told already.
      if (open?.window !== window) return false
      log('warning', `room window: ${messageOf(error)}`)
      letGo(open)
      return false
    }
  }

  return {
    /** Answers false when the chat window has to show the meeting itself. */
    async open(raw: unknown): Promise<boolean> {
      const handoff = roomHandoff(roomSeat(raw), account())
      if (!handoff) return false
      if (open) {
        open.handoff = handoff
        open.window.webContents.send('zelto:room:call', handoff)
        open.window.show()
        open.window.focus()
        return open.loaded
      }
      const window = createWindow()
      const opened: Opened = { window, handoff, loaded: Promise.resolve(false) }
      open = opened
      window.on('closed', () => {
        if (open !== opened) return
        open = null
        onClosed(null)
      })
      window.webContents.on('render-process-gone', (_event, { reason }) => {
        log('error', `room window gone: ${reason}`)
        if (open === opened) close('Forbindelsen til møtet falt.')
      })
      opened.loaded = load(window)
      return opened.loaded
    },
    close,
    handoff: (): RoomHandoff | null => open?.handoff ?? null,
    owns: (contents: WebContents | null): boolean => contents !== null && contents === open?.window.webContents,
    window: (): PlatformWindow | null => open?.window ?? null,
  }
}
