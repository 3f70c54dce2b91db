/*
 * Builds the platform object that the app runs on and connects its parts to Chromium. The boot
 * first settles the preconditions, then starts the engine beside secure storage and the desktop
 * services, and leaves the result in `booted`; whatever needs the engine reaches it through
 * `machine()`, which throws until then. Windows, IPC channels, scheme handlers, theme and
 * application menu live in the closure of `createPlatform`, so they can be set up before the boot
 * and are shared by the windows. The functions at the end turn hosts, ports and switches into
 * Chromium flags.
 */
import { dirname, join } from 'node:path'
import { LINK_SCHEME } from '../../common/settings.ts'
import type {
  EmbeddedViewOptions,
  MenuRole,
  Platform,
  PlatformIpc,
  SecureStorage,
  WindowOptions,
} from '../../desktop/platform.ts'
import { busAddress } from '../machine/busAddress.ts'
import type { Desktop } from '../machine/desktop.ts'
import { findLocalHosts, keyHash, type HostMap } from '../network/hosts.ts'
import { net } from '../network/request.ts'
import type { NetworkSessions } from '../network/sessions.ts'
import { createAddresses } from './addresses.ts'
import { App } from './app.ts'
import { CAPTURE_FLAGS, createCapturer } from './capture.ts'
import { ENGINE_FLAGS, findEngine, startEngine, type Engine } from './chromium.ts'
import { CopiedItem, createClipboard } from './clipboard.ts'
import { openWithDesktop, showErrorBox } from './desktopServices.ts'
import { elsewhere } from './elsewhere.ts'
import { PageView } from './embeddedView.ts'
import { preventable } from './events.ts'
import { loadHelper, type EngineHelper } from './helper.ts'
import { nativeImage, type Image } from './images.ts'
import { Menu } from './menu.ts'
import { showMessageBox } from './messageBox.ts'
import { createNotificationClass, type Presenter } from './notifications.ts'
import { followPageDownloads } from './pageDownloads.ts'
import { debuggingPortIsFree, previousEngineEnded } from './preconditions.ts'
import { askForFolder, askWhereToSave } from './savePanel.ts'
import { startSchemeServer, type SchemeHandler, type SchemeServer } from './schemeServer.ts'
import { createSystemBrowser, type SystemBrowser } from './systemBrowser.ts'
import { Theme } from './theme.ts'
import { createViewEngine, type ViewEngine } from './viewEngine.ts'
import { BrowserWindow, type WindowWorld } from './window.ts'

export type PlatformWorld = {
  /** The app's own arguments. */
  argv: string[]
  version: string
  isPackaged: boolean
  hosts: HostMap
  /** Makes sure that windows have a screen. */
  ensureDisplay(): Promise<void>
  openSecureStorage(profile: string): Promise<SecureStorage>
  exit(code: number): void
  /** Whether to forgive as little as Electron does, so that tests find what fails there. */
  strict?: boolean
}

/** Everything that has to be there before a window can open. */
type Machine = {
  engine: Engine
  helper: EngineHelper
  safeStorage: SecureStorage
  /**
   * Its port and key hash go into the engine's flags, so it has to listen before the engine
   * starts.
   */
  schemeServer: SchemeServer
  sessions: NetworkSessions
  systemBrowser: SystemBrowser
  viewEngine: ViewEngine
  /**
   * Bus, tray and notifications can each be missing here, so their users have fallbacks.
   */
  desktop: Desktop
}

/** The desktop platform on an installed Chromium. */
export function createPlatform(world: PlatformWorld): Platform & { app: App } {
  const addresses = createAddresses()
  const schemeHandlers = new Map<string, SchemeHandler>()
  // Looked up at each call from a page, so a handler registered after a window opened is found
  // too. A second handler for a channel replaces the first.
  const channels = new Map<string, ChannelHandler>()
  const windows = new Set<BrowserWindow>()
  // Reaches the windows open at that moment; one that opens later gets the forced scheme in its
  // constructor.
  const theme = new Theme(scheme => windows.forEach(window => window.webContents.showColorScheme(scheme)))
  const capturer = createCapturer(() => [...windows].map(window => window.webContents))
  const settledOrigins = new Set<string>()
  // Set as soon as the boot begins, while `booted` is set only once it has succeeded. Shutting
  // down waits for the first, `machine()` reads the second.
  let booting: Promise<Machine> | undefined
  let booted: Machine | undefined
  let applicationMenu: Menu | null = null
  /** Read now, because opening the keyring puts another one there for a while. */
  const desktopBus = busAddress(process.env)

  const app = new App({
    ...world,
    unreadChanged: () => windows.forEach(window => window.webContents.showFrame()),
    async boot() {
      // The promise is stored before it is awaited, so that `shutDown` can wait for a boot that is
      // still under way.
      booted = await (booting = boot())
    },
    async shutDown() {
      // Gives undefined when no boot began and null when it failed; the optional calls below then
      // do nothing.
      const machine = await booting?.catch(() => null)
      await Promise.all([machine?.engine.close(), machine?.systemBrowser.close(), machine?.viewEngine.close()])
      // Closed after the engine, whose pages it serves.
      machine?.schemeServer.close()
      machine?.desktop.bus?.close()
    },
  })

  async function boot(): Promise<Machine> {
    const profile = app.getPath('userData')
    const executable = findEngine(process.env)
    const port = debuggingPort(app)
    // All of these must be done before the engine starts: its flags need the server's port, and
    // its profile must be free. Without a debugging port the last entry is an empty string, which
    // `Promise.all` passes through.
    const [schemeServer] = await Promise.all([
      startSchemeServer(addresses, schemeHandlers, world.strict),
      world.ensureDisplay(),
      previousEngineEnded(join(profile, 'Engine')),
      port && debuggingPortIsFree(port),
    ])
    // The engine comes first: while secure storage opens, no other program may start.
    const starting = startEngine({
      executable,
      profile: join(profile, 'Engine'),
      title: app.getName(),
      flags: [...networkFlags(schemeServer, world.hosts), ...runFlags(app)],
      windowOpened: (targetId, url) => windows.forEach(window => window.webContents.windowOpened(targetId, url)),
    })
    // These packages take long to read; the engine needs longer still.
    const [engine, safeStorage, desktop, { createSessions }] = await Promise.all([
      starting,
      world.openSecureStorage(profile),
      import('../machine/desktop.ts').then(({ findDesktop }) => findDesktop(desktopBus)),
      import('../network/sessions.ts'),
    ])
    // Only the starting value. Later changes arrive from the windows through `colorSchemeChanged`.
    theme.systemChanged(engine.prefersDark)
    // A function, so that the folder is looked up at each use and not fixed at boot.
    const downloads = () => app.getPath('downloads')
    const sessions = createSessions({
      dir: app.getPath('sessionData'),
      secureStorage: safeStorage,
      hosts: world.hosts,
      downloads,
      // Needs an open window, since `currentWindow` throws when there is none.
      clearCache: () => currentWindow().webContents.clearCache(),
      strict: world.strict,
    })
    // Not awaited: the boot goes on without it, and a failure is only logged.
    followPageDownloads(engine.browser, {
      aside: join(profile, 'Engine', 'Downloads'),
      downloads,
      announce: sessions.defaultSession.announce,
    }).catch(console.error)
    return {
      engine,
      helper: loadHelper(engine.browser, join(profile, 'Engine', 'helper'), {
        windowChanged: changed => windows.forEach(window => window.windowChanged(changed)),
        focusChanged: id => windows.forEach(window => window.focusChanged(id)),
        zoomChanged: (targetId, factor) => windows.forEach(window => window.webContents.zoomChanged(targetId, factor)),
      }),
      safeStorage,
      schemeServer,
      sessions,
      systemBrowser: createSystemBrowser({
        executable,
        profile: join(profile, 'Browser'),
        flags: [...networkFlags(null, world.hosts), ...browserFlags(app)],
        scheme: LINK_SCHEME,
        openLink: url => app.emit('open-url', preventable({}), url),
      }),
      viewEngine: createViewEngine({
        executable,
        profile: join(profile, 'Views'),
        flags: [...networkFlags(null, world.hosts), ...browserFlags(app)],
      }),
      desktop,
    }
  }

  function machine(): Machine {
    // Also thrown while the boot is still running, because `booted` is assigned after its last
    // step.
    if (!booted) throw new Error('This can be used only when the app is ready')
    return booted
  }

  /** With a partition the window's page has that session's cookies, and nothing of the app's own pages. */
  function windowWorld(partition?: string): WindowWorld {
    const { engine, helper, schemeServer, sessions } = machine()
    return {
      addresses,
      schemeServer,
      session: partition ? sessions.fromPartition(partition) : sessions.defaultSession,
      openPage: partition ? engine.openPageApart : engine.openPage,
      // Read at each call, from the first display, which also counts as the primary one below.
      workArea: () => engine.displays[0]!.workArea,
      setZoomFactor: helper.setZoomFactor,
      colorSchemeChanged: isDark => theme.systemChanged(isDark),
      // A function, because the menu can be replaced while the window is open.
      applicationMenu: () => applicationMenu,
      unread: () => app.unread,
      settledOrigins,
      aimCapture: capturer.aim,
      // Being async, it turns a missing handler into a rejection for the caller instead of a
      // throw.
      async invoke(event, channel, args) {
        const handler = channels.get(channel)
        if (!handler) throw new Error(`No handler registered for '${channel}'`)
        return handler(event, ...args)
      },
    }
  }

  /** The window that the person is using, or used last. */
  function currentWindow(): BrowserWindow {
    // A set keeps the order of insertion, so when no window has the focus this takes the one
    // created last among those still open.
    const window = [...windows].find(one => one.hasFocus) ?? [...windows].at(-1)
    if (!window) throw new Error('There is no window')
    return window
  }

  function perform(role: MenuRole): void {
    // Handled first because quitting must work without a window; the other roles need one.
    if (role === 'quit') return app.quit()
    currentWindow().perform(role)
  }

  async function openExternal(url: string): Promise<void> {
    // Text that isn't a full URL throws here, which rejects the promise before anything is opened.
    const { hostname } = new URL(url)
    // Local workspace hosts resolve only in a browser started with the flags from `networkFlags`,
    // so they can't go to the desktop's own.
    if (findLocalHosts(world.hosts, hostname)) await machine().systemBrowser.open(url)
    else await openWithDesktop(url)
  }

  /** The page shows notifications on a desktop that doesn't. */
  const pagePresenter: Presenter = {
    show: async (options, heard) => currentWindow().webContents.notify(options, heard),
  }

  return {
    os: process.platform,
    versions: {
      runtime: `Runtime ${world.version}`,
      get engine() {
        // Readable before the boot as well, then without a version.
        return booted?.engine.version ?? 'Chromium'
      },
      script: `Node ${process.versions.node}`,
    },
    app,
    Window: class extends BrowserWindow {
      constructor(options: WindowOptions) {
        // Needs a finished boot: `windowWorld` calls `machine()`, so a window made too early
        // throws before it is added anywhere.
        super(windowWorld(options.webPreferences?.partition), options)
        this.webContents.showColorScheme(theme.forced)
        windows.add(this)
        // From then on broadcasts and `currentWindow` pass it over.
        this.once('closed', () => windows.delete(this))
        app.add(this)
      }
    },
    EmbeddedView: class extends PageView {
      constructor({ webPreferences }: EmbeddedViewOptions) {
        const { engine, sessions, viewEngine } = machine()
        // The view gets the view engine, while its message boxes are shown with the main engine.
        super(viewEngine, sessions.fromPartition(webPreferences.partition), options => showMessageBox(engine, options))
      }
    },
    session: {
      get defaultSession() {
        return machine().sessions.defaultSession
      },
      fromPartition: partition => machine().sessions.fromPartition(partition),
    },
    desktopCapturer: capturer,
    net,
    protocol: {
      registerSchemesAsPrivileged: schemes =>
        schemes.forEach(({ scheme, privileges }) =>
          addresses.declare(scheme, { isOpen: privileges !== undefined && !privileges.supportFetchAPI })),
      handle: (scheme, handler) => void schemeHandlers.set(scheme, handler),
    },
    ipcMain: { handle: (channel, handler) => void channels.set(channel, handler) },
    safeStorage: {
      // These four ask for the machine at each call, so the object itself can be handed out before
      // the boot.
      isEncryptionAvailable: () => machine().safeStorage.isEncryptionAvailable(),
      encryptString: text => machine().safeStorage.encryptString(text),
      decryptString: bytes => machine().safeStorage.decryptString(bytes),
      // Falls back to 'unknown' when the storage can't name its backend.
      getSelectedStorageBackend: () => machine().safeStorage.getSelectedStorageBackend?.() ?? 'unknown',
    },
    screen: {
      getPrimaryDisplay: () => machine().engine.displays[0]!,
      getAllDisplays: () => machine().engine.displays,
    },
    nativeTheme: theme,
    dialog: {
      // Takes `booted?.engine` instead of `machine()`, so that an error during the boot can be
      // shown too.
      showErrorBox: (title, text) => showErrorBox(booted?.engine, title, text),
      showMessageBox: options => app.ask(showMessageBox(machine().engine, options)),
      showOpenDialog: options => askForFolder(machine().engine, options),
      showSaveDialog: (_window, options) => askWhereToSave(machine().engine, options),
    },
    shell: {
      openExternal,
      // Never rejects: as in Electron, an empty string means success and other text is the error.
      openPath: path =>
        openWithDesktop(path).then(
          () => '',
          error => error.message,
        ),
      // Opens the folder around the item: `/tmp/a.txt` opens `/tmp`.
      showItemInFolder: path => void openWithDesktop(dirname(path)).catch(error => console.log(error.message)),
    },
    Menu: {
      buildFromTemplate: entries =>
        new Menu(entries, { perform, popup: menu => currentWindow().webContents.openMenu(menu) }),
      setApplicationMenu(menu) {
        applicationMenu = menu as Menu | null
        // The frames read the menu through `applicationMenu()`, so they have to be drawn again to
        // show the new one.
        windows.forEach(window => window.webContents.showFrame())
      },
    },
    // An image without a path is passed on as an empty string. The result is null on a desktop
    // that offers no tray.
    createTray: image => machine().desktop.createTray?.((image as Image).path ?? '') ?? null,
    nativeImage,
    Notification: createNotificationClass(() => machine().desktop.notifications ?? pagePresenter),
    clipboard: createClipboard(() => currentWindow().webContents),
    ClipboardItem: CopiedItem,
    ...elsewhere,
  }
}

type ChannelHandler = Parameters<PlatformIpc['handle']>[1]

/** Leads the names of our schemes and of a local workspace to their ports, with exactly their certificates. */
function networkFlags(schemeServer: SchemeServer | null, hosts: HostMap): string[] {
  const rules = hosts.map(host => `MAP *${host.suffix}:443 127.0.0.1:${host.port}`)
  const keys = hosts.map(({ certificate }) => keyHash(certificate))
  // The system browser and the view engine pass null and so get no rule for `.internal` names.
  if (schemeServer) {
    rules.push(`MAP *.internal:443 127.0.0.1:${schemeServer.port}`)
    keys.push(schemeServer.keyHash)
  }
  return [`--host-resolver-rules=${rules.join(',')}`, `--ignore-certificate-errors-spki-list=${keys.join(',')}`]
}

/** Development runs alone can be driven from outside. */
function debuggingPort(app: App): string {
  // Empty means no port, and a packaged app gets that whatever its command line says.
  return app.isPackaged ? '' : app.commandLine.getSwitchValue('remote-debugging-port')
}

function runFlags(app: App): string[] {
  const port = debuggingPort(app)
  return [
    ...CAPTURE_FLAGS,
    ...mediaFlags(app),
    ...(port ? [`--remote-debugging-port=${port}`] : []),
  ]
}

/** A test picture and a tone, for development runs on machines without camera and microphone. */
function mediaFlags(app: App): string[] {
  const name = 'use-fake-device-for-media-stream'
  return !app.isPackaged && app.commandLine.hasSwitch(name) ? [`--${name}`] : []
}

/** A run that can be driven from outside lets its browser be driven too. */
function browserFlags(app: App): string[] {
  // The given port belongs to the main engine. With 9222 that one gets 9222, and the others get 0,
  // which lets Chromium pick a free port for each.
  const isDriven = !app.isPackaged && app.commandLine.getSwitchValue('remote-debugging-port') !== ''
  return [...ENGINE_FLAGS, ...mediaFlags(app), ...(isDriven ? ['--remote-debugging-port=0'] : [])]
}
