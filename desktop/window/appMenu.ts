/** The application menu at work, with the screenshot keys that macOS brings us while another program is in front. */
import type { Screenshots } from '../capture/screenshots.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import type { Support } from '../diagnostics/support.ts'
import type { Updates } from '../diagnostics/updates.ts'
import type { DriveFinder } from '../drive/driveFinder.ts'
import type { LinkedFolder } from '../drive/linkedFolder.ts'
import type { Platform, PlatformMenu } from '../platform.ts'
import type { PreferenceStore } from '../settings/preferences.ts'
import type { ShellSettingsKeeper } from '../settings/shellSettings.ts'
import type { TrayItem } from '../system/tray.ts'
import { driveMenu } from './driveMenu.ts'
import type { MainWindow } from './mainWindow.ts'
import { appMenu, SCREENSHOT_CLIPBOARD_SHORTCUT, SCREENSHOT_SHORTCUT } from './menuTemplate.ts'

/**
 * `install` builds the whole menu from the settings as they are at that moment; `tick` later
 * corrects a single check mark in it. Most entries only send a word to the page, which does the
 * work.
 */
export function createAppMenu(options: {
  platform: Pick<Platform, 'app' | 'Menu' | 'globalShortcut' | 'os'>
  chat: Pick<MainWindow, 'send' | 'show' | 'window'>
  controllers: {
    drive: Pick<DriveFinder, 'reveal'>
    linkedFolder: Pick<LinkedFolder, 'manage'>
    screenshots: Screenshots
    updates: Updates
  }
  settings: ShellSettingsKeeper
  preferences: PreferenceStore
  tray: TrayItem
  support: Support
  log: Log
}) {
  const { platform, chat, controllers, settings, preferences, tray, support, log } = options
  const { app, Menu, globalShortcut, os } = platform
  let menu: PlatformMenu | null = null

  const command = (word: string) => chat.send('zelto:command', word)

  /** For commands that open the file chooser: a page may do that only when it was used, and a menu is outside of it. */
  async function commandAsUse(word: string): Promise<void> {
    // The script does nothing; the `true` makes it count as a use of the page. It has to finish
    // before the command arrives, or the page may not open the chooser. Without a window this step
    // is skipped.
    await chat.window()?.webContents.executeJavaScript('0', true)
    command(word)
  }

  /** Leaves the window where it is: the person pastes elsewhere. */
  async function copyScreenshot(): Promise<void> {
    // The page is told of success and of problems, but a person who cancels hears nothing.
    const result = await controllers.screenshots.capture('clipboard')
    if (result.ok) command('screenshot-copied')
    else if (result.reason !== 'cancelled') command(`screenshot-problem:${result.reason}`)
  }

  function registerKey(key: string, pressed: () => void): boolean {
    // Other systems get false without an attempt or a log line, so the menu keeps both keys there.
    if (os !== 'darwin') return false
    let isOurs = false
    try {
      // A key that is taken may give false or throw; both end as false, so one failed key doesn't
      // stop the menu from being built.
      isOurs = globalShortcut.register(key, pressed)
    } catch {
      // The line below tells of it.
    }
    if (!isOurs) log('warn', `screenshot: ${key} is taken; the menu keeps it instead`)
    return isOurs
  }

  return {
    /** Registers the keys first, since the menu binds those that the system doesn't bring us. */
    install(): void {
      // The key may come while another program is in front, so the window is shown before the page
      // gets the command.
      const screenshot = registerKey(SCREENSHOT_SHORTCUT, () => {
        chat.show()
        command('screenshot')
      })
      const clipboard = registerKey(SCREENSHOT_CLIPBOARD_SHORTCUT, () => void copyScreenshot())
      menu = Menu.buildFromTemplate(
        appMenu({
          os,
          appearance: preferences.current.appearance,
          setAppearance: settings.setAppearance,
          login: {
            enabled: settings.hasLoginItem,
            checked: settings.opensAtLogin(),
            // Asks for the state again at the click. The value read while building may be out of
            // date by then, and the switch would go the wrong way.
            toggle: () => void settings.setOpenAtLogin(!settings.opensAtLogin()),
          },
          menuBar: { checked: tray.shown(), toggle: () => settings.setMenuBar(!tray.shown()) },
          globalKeys: { screenshot, clipboard },
          updates: controllers.updates.menuItem,
          drive: driveMenu(word => void commandAsUse(word), {
            finder: controllers.drive.reveal,
            folders: () => void controllers.linkedFolder.manage(),
          }),
          command,
          devTools: !app.isPackaged && os !== 'linux',
          copyScreenshot: () => void copyScreenshot(),
          copyDiagnostics: () => void support.copyDiagnostics(),
          showLogFolder: support.showLogFolder,
        }),
      )
      // `menu` is kept as well, because `tick` looks up its entries there.
      Menu.setApplicationMenu(menu)
    },
    tick(id: string, checked: boolean): void {
      // Before `install`, or for an id that the menu doesn't have, there is no item and nothing
      // happens.
      const item = menu?.getMenuItemById(id)
      if (item) item.checked = checked
    },
  }
}
