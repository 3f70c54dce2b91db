/**
 * The desktop process, from its first turn to its last. What happens here happens in this order for a reason: schemes
 * and the instance lock come before the platform is ready, windows after it.
 */
import { dirname, join } from 'node:path'
import { ARTIFACT_PRIVILEGES, ARTIFACT_SCHEME, createArtifactHost, installArtifactHost } from '../artifacts/host.ts'
import { APP_USER_MODEL_ID, LINK_SCHEME, UPDATE_FEED } from '../common/settings.ts'
import { createAccounts } from './accounts/accounts.ts'
import { activeAccount } from './accounts/state.ts'
import { createArtifactTools, startToolThread } from './artifactTools.ts'
import { createAttachments } from './attachments.ts'
import { createScreenshots } from './capture/screenshots.ts'
import { installScreenShare } from './capture/screenShare.ts'
import { registerChannels } from './channels.ts'
import { buildLabel, describeBuild, readBuildStamp } from './diagnostics/buildStamp.ts'
import { createLogger } from './diagnostics/diagnostics.ts'
import { createSupport } from './diagnostics/support.ts'
import { createUpdates } from './diagnostics/updates.ts'
import { createDriveCall } from './drive/calls.ts'
import { createDriveFinder } from './drive/driveFinder.ts'
import { installFinderOpen } from './drive/finderOpen.ts'
import { createLinkedFolder } from './drive/linkedFolder.ts'
import { handleUncaughtErrors, messageOf } from './errors.ts'
import { profileProblem, readLaunch } from './launch.ts'
import { createLinks, linkFromArgv, openExternal } from './links.ts'
import { createMoteWindow } from './meetings/moteWindow.ts'
import { createRoomWindow } from './meetings/roomWindow.ts'
import type { Platform } from './platform.ts'
import { createPortal } from './portal/portal.ts'
import { createVouching } from './portal/vouching.ts'
import { createApiProxy } from './proxy/apiProxy.ts'
import { registerProtocol } from './proxy/appScheme.ts'
import { createLentFiles } from './proxy/lentFiles.ts'
import { createFetchUpstream } from './proxy/upstream.ts'
import { applyAppearance } from './settings/appearance.ts'
import { copiesScreenshots, createPreferences, showsInMenuBar } from './settings/preferences.ts'
import { createShellSettings } from './settings/shellSettings.ts'
import { installSpellCheck } from './settings/spellCheck.ts'
import { createBadge } from './system/badge.ts'
import { createNotifications, type NotificationNews } from './system/notifications.ts'
import { createTrayItem } from './system/tray.ts'
import { createVault } from './system/vault.ts'
import { createWallScreen } from './system/wallScreen.ts'
import { createAppMenu } from './window/appMenu.ts'
import { createMainWindow } from './window/mainWindow.ts'
import { createPageBridge } from './window/pageBridge.ts'
import { DeepLinkQueue, PageQueue } from './window/pageQueue.ts'
import { createUnsaved } from './window/unsaved.ts'

/** Where the built app lies; all absolute. */
export type DesktopPaths = {
  /** The folder of the page bundle, which holds `index.html`. */
  pages: string
  /** The built bridge script, `preload.cjs`. The build stamp and the screen picker's folder lie beside it. */
  preload: string
  /** The built program, which agents start for its tools. The thread that runs them lies beside it. */
  program: string
  /** The folder of icons and sounds. */
  resources: string
}

/** Starts the desktop process. Call it in the first turn of the program, before the platform is ready. */
export function startDesktop(platform: Platform, paths: DesktopPaths): void {
  const { app } = platform
  const launch = readLaunch(app, paths.pages, process.env)
  const { pages, devServer, profile, ownProfile } = launch
  const problem = profileProblem(launch)
  if (problem) {
    process.stderr.write(`${problem}\n`)
    if (app.isPackaged) platform.dialog.showErrorBox('Zelto Chat', problem)
    return app.exit(1)
  }
  const stamp = readBuildStamp(dirname(paths.preload))
  const version = app.getVersion()
  app.setAboutPanelOptions({ applicationName: 'Zelto Chat', applicationVersion: version, version: buildLabel(stamp) })
  const logger = createLogger({
    dir: join(profile, 'logs'),
    echo: app.isPackaged ? undefined : line => process.stderr.write(`${line}\n`),
  })
  const { log } = logger
  handleUncaughtErrors(platform, log)

  const artifactHost = createArtifactHost()
  const { resources } = paths
  const picker = join(dirname(paths.preload), 'picker')
  const preferences = createPreferences(join(profile, 'preferences.json'), log)
  const driveCall = createDriveCall(platform, () => accounts)
  const drive = createDriveFinder({
    platform,
    root: join(resources, '..', 'desktop'),
    accounts: () => accounts.state.session?.accounts ?? [],
    active: () => activeAccount(accounts.state.session),
    call: driveCall,
    log,
  })
  const controllers = {
    drive,
    linkedFolder: createLinkedFolder({
      platform,
      window: () => chat.window(),
      profile,
      account: () => activeAccount(accounts.state.session),
      call: driveCall,
      onUpload: drive.refreshActive,
      log,
    }),
    artifacts: createArtifactTools({
      platform,
      accounts: () => accounts,
      chat: () => chat,
      profile,
      program: paths.program,
      startThread: startToolThread(join(dirname(paths.program), 'toolThread.js')),
      log,
    }),
    meeting: createMoteWindow({
      platform,
      icon: join(resources, 'icon.png'),
      jars: () => accounts.jars,
      account: () => activeAccount(accounts.state.session),
      onClosed: () => chat.send('zelto:mote:closed', undefined),
      openExternal: url => openExternal(platform.shell, url),
      log,
    }),
    room: createRoomWindow({
      platform,
      preload: paths.preload,
      icon: join(resources, 'icon.png'),
      profile,
      devServer,
      account: () => activeAccount(accounts.state.session),
      onClosed: reason => chat.send('zelto:room:closed', reason),
      openExternal: url => openExternal(platform.shell, url),
      log,
    }),
    screenshots: createScreenshots({
      platform,
      window: () => chat.window(),
      reveal: () => chat.show(),
      profile,
      copies: () => copiesScreenshots(preferences.current),
      log,
    }),
    portal: createPortal({
      platform,
      window: () => chat.window(),
      showWindow: () => chat.show(),
      account: () => activeAccount(accounts.state.session),
      ...createVouching(() => accounts.jars),
      send: state => chat.send('zelto:marivent:state', state),
    }),
    updates: createUpdates({ platform, feed: UPDATE_FEED, log }),
    wallScreen: createWallScreen({ accounts: () => accounts, log }),
  }
  const deepLinks = new DeepLinkQueue()
  const lentFiles = createLentFiles()
  const news = new PageQueue<NotificationNews>()
  let quitting = false

  const unsaved = createUnsaved({ platform, window: () => chat.window(), show: () => chat.show(), log })
  const chat = createMainWindow({
    platform,
    preload: paths.preload,
    icon: join(resources, 'icon.png'),
    profile,
    devServer,
    artifactHost,
    controllers,
    preferences,
    queues: [deepLinks, news],
    staysOpen: () => !quitting && (platform.os === 'darwin' || tray.shown()),
    unsaved,
    openLink: url => links.openLink(url),
    lockVault: moment => vault.lock(moment),
    logger,
  })
  const { window, show: showWindow } = chat
  const notifications = createNotifications({ platform, news, showWindow, log })
  const accounts = createAccounts({
    platform,
    folder: profile,
    followers: { ...controllers, artifactHost, notifications },
    showWindow,
    log,
  })
  const links = createLinks({
    shell: platform.shell,
    deepLinks,
    acceptHandoff: url => void accounts.browserSignIn.acceptHandoff(url),
    portal: controllers.portal,
    showWindow,
    log,
  })
  const vault = createVault({ platform, window, send: chat.send })
  const tray = createTrayItem({ platform, resources, open: showWindow, hide: () => settings.setMenuBar(false), log })
  const settings = createShellSettings({
    platform,
    preferences,
    tray,
    window,
    tick: (id, checked) => menu.tick(id, checked),
    log,
  })
  const updates = controllers.updates.state
  const support = createSupport({ platform, logger, build: describeBuild(stamp), accounts: accounts.state, updates })
  const menu = createAppMenu({ platform, chat, controllers, settings, preferences, tray, support, log })

  platform.protocol.registerSchemesAsPrivileged([
    {
      scheme: 'zelto',
      privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true, corsEnabled: true },
    },
    { scheme: ARTIFACT_SCHEME, privileges: ARTIFACT_PRIVILEGES },
  ])
  const bridge = createPageBridge({ ipcMain: platform.ipcMain, chat, room: controllers.room, devServer })
  const build = {
    version,
    packaged: app.isPackaged,
    ...(stamp ?? { sha: null, shortSha: null, dirty: null, branch: null, builtAt: null }),
  }
  const attachments = createAttachments({ platform, window, log })
  registerChannels(bridge.handle, {
    accounts,
    attachments,
    build,
    chat,
    controllers,
    deepLinks,
    lentFiles,
    log,
    news,
    notifications,
    platform,
    preferences,
    settings,
    showBadge: createBadge({ platform, resources, window, tray }),
    support,
    unsaved,
    vault,
  })

  // The instance that holds the lock gets this launch's command line.
  if (!app.requestSingleInstanceLock()) return app.quit()
  controllers.screenshots.sweep()

  const routeLaunch = (argv: string[]) => {
    const link = linkFromArgv(argv)
    if (link) links.routeLink(link)
  }
  app.on('second-instance', (_event, argv) => {
    chat.show()
    routeLaunch(argv)
  })
  app.on('open-url', (event, url) => {
    event.preventDefault()
    links.routeLink(url)
  })
  installFinderOpen({
    platform,
    drive,
    whenLoaded: accounts.session.whenLoaded,
    route: links.routeLink,
    show: showWindow,
    window,
    activeBaseUrl: () => activeAccount(accounts.state.session)?.baseUrl,
    log,
  })
  app.on('before-quit', event => {
    if (unsaved.holds(() => app.quit())) return event.preventDefault()
    controllers.artifacts.close()
    quitting = true
    controllers.wallScreen.free()
    controllers.portal.end()
    controllers.meeting.close()
    controllers.room.close()
    accounts.browserSignIn.cancel()
    controllers.drive.teardown()
    controllers.linkedFolder.stop()
    controllers.screenshots.stop()
  })
  app.on('will-quit', () => platform.globalShortcut.unregisterAll())
  app.on('window-all-closed', () => {
    if (platform.os !== 'darwin' && !tray.shown()) app.quit()
  })

  /** A step that the window doesn't need must not keep it away. */
  async function attempt(step: string, work: () => unknown): Promise<void> {
    try {
      await work()
    } catch (error) {
      log('error', `start: ${step}: ${messageOf(error)}`)
    }
  }

  async function ready(): Promise<void> {
    await attempt('artifact tools', controllers.artifacts.install)
    await attempt('identity', () => {
      if (app.isPackaged && ownProfile) app.setAsDefaultProtocolClient(LINK_SCHEME)
      app.setAppUserModelId(APP_USER_MODEL_ID)
    })
    applyAppearance(platform.nativeTheme, preferences.current.appearance)
    const { defaultSession } = platform.session
    const spelling = installSpellCheck(defaultSession, platform.os).join(', ') || 'system'
    const system = `${platform.versions.runtime} ${platform.os} ${process.arch}`
    log('info', `start ${version} build ${describeBuild(stamp)} ${system}; spellcheck ${spelling}`)
    if (!accounts.remembers()) {
      log('warning', 'secure storage: none, so nobody can sign in. Install or unlock a keyring and start again.')
    }
    bridge.guardPermissions(defaultSession)
    attachments.watch()
    const fetchUpstream = createFetchUpstream(platform.net)
    const proxyApi = createApiProxy({ accounts, fetchUpstream, lentFiles, devServer, log })
    registerProtocol({ protocol: platform.protocol, pages, picker, accounts, proxyApi, devServer })
    installArtifactHost(artifactHost, { protocol: platform.protocol, handle: bridge.handle })
    installScreenShare({
      platform,
      preload: join(picker, 'preload.cjs'),
      parent: () => controllers.room.window() ?? window(),
      handle: bridge.handle,
      log,
    })
    chat.start()
    platform.powerMonitor.on('lock-screen', () => vault.lock('lock-screen'))
    platform.powerMonitor.on('suspend', () => vault.lock('suspend'))
    await attempt('tray', () => showsInMenuBar(preferences.current, platform.os) && tray.show())
    await attempt('menu', menu.install)
    routeLaunch(process.argv)
    app.on('activate', chat.show)
  }
  void app.whenReady().then(ready)
}
