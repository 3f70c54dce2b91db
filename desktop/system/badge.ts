import { join } from 'node:path'
import type { Platform, PlatformWindow } from '../platform.ts'
import { wholeCount, type TrayItem } from './tray.ts'

/** Shows the number of unread messages wherever this system shows one. */
export function createBadge(options: {
  platform: Pick<Platform, 'app' | 'nativeImage' | 'os'>
  resources: string
  window: () => PlatformWindow | null
  tray: TrayItem
}) {
  const { platform, resources, window, tray } = options
  const { app, nativeImage, os } = platform
  return (raw: unknown): void => {
    const count = wholeCount(raw)
    // On Windows it would take the place of our own picture on the taskbar.
    if (os !== 'win32') app.setBadgeCount(count)
    if (os === 'darwin') app.dock?.setBadge(count ? String(count) : '')
    if (os === 'win32') {
      const image = count ? nativeImage.createFromPath(join(resources, 'badge.png')) : null
      window()?.setOverlayIcon(image, count ? `${count} uleste meldinger` : '')
    }
    tray.showUnread(count)
  }
}
