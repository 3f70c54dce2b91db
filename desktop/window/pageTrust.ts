/** Which pages may speak to the desktop process, and what they may use of the machine. */
import { APP_ORIGIN } from '../../common/bridge.ts'
import type { WebContents } from '../platform.ts'
import { isAppUrl } from '../policy.ts'

/** Whether an address is the chat window's own page; `devServer` serves it in development runs. */
export function trustedRenderer(raw: string, devServer: string | null): boolean {
  if (isAppUrl(raw)) return ['/', '/index.html'].includes(new URL(raw).pathname)
  return devServer !== null && URL.canParse(raw) && new URL(raw).origin === devServer
}

/** Whether an address is the meeting room's page, whatever its query and fragment. */
export function roomPageAllowed(raw: string, devServer: string | null): boolean {
  if (!URL.canParse(raw)) return false
  const { protocol, host, pathname, username, password } = new URL(raw)
  const origin = `${protocol}//${host}`
  return !username && !password && pathname === '/call.html' && (origin === APP_ORIGIN || origin === devServer)
}

/** Keeps a window to its own page. Every other address that it wants to show goes to `openElsewhere`. */
export function keepToPage(
  contents: WebContents,
  isOwnPage: (url: string) => boolean,
  openElsewhere: (url: string) => void,
): void {
  contents.setWindowOpenHandler(({ url }) => {
    openElsewhere(url)
    return { action: 'deny' }
  })
  for (const move of ['will-navigate', 'will-redirect'] as const) {
    contents.on(move, event => {
      if (isOwnPage(event.url)) return
      event.preventDefault()
      openElsewhere(event.url)
    })
  }
  contents.on('will-attach-webview', event => event.preventDefault())
}

// What of the screen a page may capture, the person chooses each time.
const CHAT_PERMISSIONS = [
  'notifications', 'clipboard-sanitized-write', 'media', 'display-capture', 'geolocation', 'fullscreen',
]
const ROOM_PERMISSIONS = ['clipboard-sanitized-write', 'media', 'display-capture']

export function permissionAllowed(page: 'chat' | 'room' | null, permission: string): boolean {
  if (page === null) return false
  return (page === 'chat' ? CHAT_PERMISSIONS : ROOM_PERMISSIONS).includes(permission)
}
