/** The chat window: the one window that is the app. It shows the app's page and refuses to become anything else. */
import { join } from 'node:path'
import { APP_ORIGIN, type BridgeEvents } from '../../common/bridge.ts'
import type { ArtifactHost } from '../../artifacts/host.ts'
import type { Logger } from '../diagnostics/diagnostics.ts'
import { maskAddresses } from '../diagnostics/redaction.ts'
import { messageOf } from '../errors.ts'
import type { RoomWindow } from '../meetings/roomWindow.ts'
import type { Platform, PlatformWindow, WebContents } from '../platform.ts'
import type { Portal } from '../portal/portal.ts'
import { windowBackground } from '../settings/appearance.ts'
import { roundZoom, type PreferenceStore } from '../settings/preferences.ts'
import type { Vault } from '../system/vault.ts'
import type { WallScreen } from '../system/wallScreen.ts'
import { editContextMenu } from './contextMenu.ts'
import { leaveFullScreen } from './leaveFullScreen.ts'
import { keepToPage, trustedRenderer } from './pageTrust.ts'
import type { Unsaved } from './unsaved.ts'
import { lastPlace, MIN_BOUNDS, trackWindow } from './windowState.ts'

export type MainWindow = ReturnType<typeof createMainWindow>

export function createMainWindow(options: {
  platform: Platform
  preload: string
  icon: string
  /** The folder that remembers the window's place. */
  profile: string
  devServer: string | null
  /** The pages that its frames show. */
  artifactHost: Pick<ArtifactHost, 'clear'>
  controllers: {
    portal: Pick<Portal, 'close' | 'end' | 'resume'>
    room: Pick<RoomWindow, 'close'>
    wallScreen: Pick<WallScreen, 'free'>
  }
  preferences: PreferenceStore
  /** What waits for a page that listens. */
  queues: readonly { detach(): void }[]
  /** Whether closing the window only hides it. */
  staysOpen: () => boolean
  unsaved: Unsaved
  openLink: (url: string) => void
  lockVault: Vault['lock']
  logger: Logger
}) {
  const { platform, preload, icon, profile, devServer, controllers, preferences, queues, logger } = options
  const { artifactHost, staysOpen, unsaved, openLink, lockVault } = options
  const { portal, room, wallScreen } = controllers
  const stopDelivery = () => queues.forEach(queue => queue.detach())
  let window: PlatformWindow | null = null
  let started = false

  function open(): PlatformWindow {
    const stateFile = join(profile, 'window-state.json')
    const { maximized, ...bounds } = lastPlace(stateFile, platform.screen)
    const opened = new platform.Window({
      title: 'Zelto Chat',
      ...bounds,
      minWidth: MIN_BOUNDS.width,
      minHeight: MIN_BOUNDS.height,
      icon,
      show: false,
      ...(platform.os === 'darwin' && { titleBarStyle: 'hiddenInset', trafficLightPosition: { x: 14, y: 14 } }),
      backgroundColor: windowBackground(platform.nativeTheme.shouldUseDarkColors),
      webPreferences: {
        preload,
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
        // With the line above, this only brings the bridge script into frames, which it confines.
        nodeIntegrationInSubFrames: true,
        backgroundThrottling: false,
        plugins: true,
      },
    })
    if (maximized) opened.maximize()
    trackWindow(opened, stateFile)
    watchWindow(opened)
    watchPage(opened.webContents)
    keepZoom(opened)
    opened.loadURL(devServer ? `${devServer}/` : `${APP_ORIGIN}/index.html`).catch(error => {
      logger.log('error', `window: the page didn't load: ${messageOf(error)}`)
    })
    return opened
  }

  function watchWindow(opened: PlatformWindow): void {
    opened.once('ready-to-show', () => opened.show())
    opened.on('close', event => {
      if (staysOpen()) {
        event.preventDefault()
        void stepAside(opened)
      } else if (unsaved.holds(() => opened.close())) {
        event.preventDefault()
      }
    })
    opened.on('hide', () => portal.close())
    opened.on('show', () => portal.resume())
    opened.on('blur', () => lockVault('blur'))
    opened.on('closed', () => {
      window = null
      unsaved.clear()
      portal.end()
      stopDelivery()
      artifactHost.clear()
      wallScreen.free()
    })
  }

  async function stepAside(opened: PlatformWindow): Promise<void> {
    if (platform.os === 'darwin') await leaveFullScreen(opened)
    if (!opened.isDestroyed()) opened.hide()
  }

  function watchPage(contents: WebContents): void {
    let isNew = true
    keepToPage(contents, url => trustedRenderer(url, devServer), openLink)
    contents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
      if (!isMainFrame || isSameDocument) return
      stopDelivery()
      artifactHost.clear()
      wallScreen.free()
      portal.close()
      // A page that loads again has forgotten its meeting. One that outlived a closed window is in a window of its own.
      if (!isNew) room.close()
      isNew = false
      unsaved.clear()
      // The page that goes may have shown a secret, and the next one doesn't know of it.
      window?.setContentProtection(false)
    })
    contents.on('will-prevent-unload', event => {
      if (!unsaved.holds(() => contents.reload())) event.preventDefault()
    })
    contents.on('context-menu', (event, params) => {
      if (event.defaultPrevented) return
      const menu = editContextMenu(params, contents, platform.clipboard)
      if (menu.length > 0) platform.Menu.buildFromTemplate(menu).popup()
    })
    contents.on('console-message', ({ level, message, sourceId, lineNumber, frame }) => {
      const complaint = { warning: 'warning', error: 'error', 2: 'warning', 3: 'error' }[level]
      if (!complaint) return
      // What strangers' pages say may be somebody's figures.
      if (frame !== contents.mainFrame) return void logger.renderer(complaint, 'renderer: a framed page complains')
      // The engine names the address of a request that failed, with the words that somebody searched for.
      const [text, source] = [message.slice(0, 2000), sourceId].map(maskAddresses)
      logger.renderer(complaint, `renderer: ${text} (${source}:${lineNumber})`)
    })
    contents.on('render-process-gone', (_event, { reason, exitCode }) => {
      stopDelivery()
      unsaved.clear()
      logger.log('error', `renderer gone: ${reason} (${exitCode})`)
    })
  }

  /** Every page that loads gets the zoom of the one before, over restarts too. */
  function keepZoom(opened: PlatformWindow): void {
    const { webContents } = opened
    let isSet = false
    function remember() {
      if (!isSet) return
      const zoom = roundZoom(webContents.getZoomLevel())
      if (zoom !== (preferences.current.zoom ?? 0)) preferences.save('zoom', zoom)
    }
    webContents.on('did-finish-load', () => {
      webContents.setZoomLevel(preferences.current.zoom ?? 0)
      isSet = true
    })
    webContents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
      if (!isMainFrame || isSameDocument) return
      remember()
      isSet = false
    })
    opened.on('blur', remember)
    opened.on('close', remember)
  }

  platform.nativeTheme.on('updated', () => {
    window?.setBackgroundColor(windowBackground(platform.nativeTheme.shouldUseDarkColors))
  })

  return {
    /** Opens the window. Until then, nothing can: its page would find nobody to serve it. */
    start(): void {
      started = true
      window ??= open()
    },
    /** Brings the window to the front, from wherever it is. */
    show(): void {
      // A window that is about to open comes to the front by itself.
      if (!started) return
      if (!window || window.isDestroyed()) {
        window = open()
        return
      }
      if (window.isMinimized()) window.restore()
      window.show()
      window.focus()
    },
    window: (): PlatformWindow | null => (window && !window.isDestroyed() ? window : null),
    owns: (contents: WebContents | null): boolean => contents !== null && contents === window?.webContents,
    send<E extends keyof BridgeEvents>(event: E, value: BridgeEvents[E]): void {
      if (window && !window.isDestroyed()) window.webContents.send(event, value)
    },
  }
}
