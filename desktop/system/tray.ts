/** The app's item in the menu bar of macOS, or among the small icons of Windows and Linux. */
import { join } from 'node:path'
import type { Log } from '../diagnostics/diagnostics.ts'
import type { MenuEntry, Platform, PlatformImage, PlatformTray } from '../platform.ts'
import { quitItem } from '../window/menuTemplate.ts'

type TrayPlatform = Pick<Platform, 'createTray' | 'Menu' | 'nativeImage' | 'os'>

export type TrayItem = ReturnType<typeof createTrayItem>

/** The item with its unread count, of which there is one at most. */
export function createTrayItem(options: {
  platform: TrayPlatform
  /** The folder of the pictures. */
  resources: string
  open: () => void
  /** Takes the item out of the menu bar, on macOS. */
  hide: () => void
  log: Log
}) {
  const { platform, resources, open, hide, log } = options
  let tray: PlatformTray | null = null
  let unread = 0
  return {
    /** While the item exists, closing the chat window hides it. */
    shown: () => tray !== null,
    show(): void {
      const { os } = platform
      tray ??= createTray(platform, { resources, unread, open, hide: os === 'darwin' ? hide : undefined, log })
    },
    remove(): void {
      tray?.destroy()
      tray = null
    },
    showUnread(count: number): void {
      unread = count
      showUnread(tray, count, platform.os)
    },
  }
}

/** Null where the desktop has no place for such an item. */
export function createTray(
  platform: TrayPlatform,
  options: { resources: string; unread?: number; open: () => void; hide?: () => void; log: Log },
): PlatformTray | null {
  const { Menu, nativeImage, os } = platform
  const { resources, unread = 0, open, hide, log } = options
  const image = trayImage(nativeImage, resources, os)
  if (image.isEmpty()) {
    log('error', `tray: no image at ${resources} for ${os} — the menu bar item will be invisible`)
  }
  const tray = platform.createTray(image)
  if (!tray) return null
  const menu = Menu.buildFromTemplate(trayMenu(os, open, hide))
  if (os === 'darwin') {
    tray.setIgnoreDoubleClickEvents(true)
    // macOS gives an attached menu every click, so we open the menu by hand.
    tray.on('right-click', () => tray.popUpContextMenu(menu))
  } else {
    tray.setContextMenu(menu)
  }
  tray.on('click', open)
  showUnread(tray, unread, os)
  return tray
}

export function trayMenu(os: NodeJS.Platform, open: () => void, hide?: () => void): MenuEntry[] {
  return [
    { label: 'Åpne Zelto Chat', click: open },
    ...(hide ? [{ label: 'Skjul fra menylinjen', click: hide }] : []),
    { type: 'separator' },
    quitItem(os),
  ]
}

export function trayImage(images: Platform['nativeImage'], resources: string, os: NodeJS.Platform): PlatformImage {
  if (os === 'darwin') {
    // Never scaled, which would lose the variant for sharp screens that lies beside it.
    const image = images.createFromPath(join(resources, 'menuBarTemplate.png'))
    image.setTemplateImage(true)
    return image
  }
  const image = images.createFromPath(join(resources, 'icon.png'))
  const size = os === 'win32' ? 16 : 24
  return image.isEmpty() ? image : image.resize({ width: size, height: size })
}

export function showUnread(tray: PlatformTray | null, count: unknown, os: NodeJS.Platform): void {
  tray?.setToolTip(trayTooltip(count))
  if (os === 'darwin') tray?.setTitle(unreadTitle(count))
}

export function unreadTitle(count: unknown): string {
  const unread = wholeCount(count)
  if (unread === 0) return ''
  return unread > 99 ? '99+' : String(unread)
}

export function trayTooltip(count: unknown): string {
  const unread = wholeCount(count)
  return unread === 0 ? 'Zelto Chat' : `Zelto Chat · ${unread} uleste`
}

/** What a page gives as a count; anything that can't be one is none. */
export function wholeCount(count: unknown): number {
  return Number.isFinite(count) ? Math.max(0, Math.floor(count as number)) : 0
}
