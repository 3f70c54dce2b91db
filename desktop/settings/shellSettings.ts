/**
 * The settings of this machine. The app menu and the page's settings screen are two doors to them, and both go through
 * the one setter that stands here, so they always show the same.
 */
import type { Appearance, ShellSettings } from '../../common/records.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import { messageOf } from '../errors.ts'
import type { Platform, PlatformWindow } from '../platform.ts'
import type { TrayItem } from '../system/tray.ts'
import { applyAppearance } from './appearance.ts'
import { clampZoom, copiesScreenshots, roundZoom, type PreferenceStore } from './preferences.ts'

export type ShellSettingsKeeper = ReturnType<typeof createShellSettings>

export function createShellSettings(options: {
  platform: Pick<Platform, 'os' | 'app' | 'nativeTheme'>
  preferences: PreferenceStore
  tray: TrayItem
  window: () => PlatformWindow | null
  /** Ticks an item of the app menu, when the menu has it. */
  tick: (id: string, checked: boolean) => void
  log: Log
}) {
  const { platform, preferences, tray, window, tick, log } = options
  const { app, os } = platform
  const isMac = os === 'darwin'
  // A development run would register the bare runtime.
  const hasLoginItem = os !== 'linux' && app.isPackaged

  function setAppearance(value: unknown): Appearance {
    const appearance = applyAppearance(platform.nativeTheme, value)
    preferences.save('appearance', appearance)
    tick(`appearance-${appearance}`, true)
    return appearance
  }

  function opensAtLogin(): boolean {
    try {
      return app.getLoginItemSettings().openAtLogin
    } catch {
      return false
    }
  }

  /** Answers what the system then says, which needn't be what was asked for. */
  function setOpenAtLogin(enabled: boolean): boolean {
    try {
      app.setLoginItemSettings({ openAtLogin: enabled })
    } catch (error) {
      log('warning', `login item: ${messageOf(error)}`)
    }
    const opens = opensAtLogin()
    preferences.save('openAtLogin', opens)
    tick('login', opens)
    return opens
  }

  function setMenuBar(enabled: boolean): void {
    if (enabled) tray.show()
    else if (isMac) tray.remove()
    preferences.save('showInMenuBar', enabled)
    tick('menubar', enabled)
  }

  function setZoom(level: number): void {
    const zoom = clampZoom(roundZoom(level))
    window()?.webContents.setZoomLevel(zoom)
    preferences.save('zoom', zoom)
  }

  function read(): ShellSettings {
    const live = window()?.webContents.getZoomLevel()
    return {
      zoom: Number.isFinite(live) ? live! : (preferences.current.zoom ?? 0),
      openAtLogin: hasLoginItem ? opensAtLogin() : null,
      showInMenuBar: isMac ? tray.shown() : null,
      screenshotToClipboard: copiesScreenshots(preferences.current),
    }
  }

  return {
    hasLoginItem,
    opensAtLogin,
    setAppearance,
    setOpenAtLogin,
    setMenuBar,
    read,
    /** Takes what a page wants changed; what has another shape, or isn't offered here, changes nothing. */
    apply(patch: unknown): ShellSettings {
      const { zoom, openAtLogin, showInMenuBar, screenshotToClipboard } = (patch ?? {}) as Record<string, unknown>
      if (Number.isFinite(zoom)) setZoom(zoom as number)
      if (typeof openAtLogin === 'boolean' && hasLoginItem) setOpenAtLogin(openAtLogin)
      if (typeof showInMenuBar === 'boolean' && isMac) setMenuBar(showInMenuBar)
      if (typeof screenshotToClipboard === 'boolean') preferences.save('screenshotToClipboard', screenshotToClipboard)
      return read()
    },
  }
}
