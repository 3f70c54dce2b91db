/**
 * The desktop process, from its first turn to its last. What happens here happens in this order for a reason: schemes
 * and the instance lock come before the platform is ready, windows after it.
 */
import { dirname, join } from 'node:path'
import { APP_USER_MODEL_ID, LINK_SCHEME } from '../common/settings.ts'
import { createAbsentControllers } from './absent.ts'
import { createAccounts } from './accounts/accounts.ts'
import { registerChannels } from './channels.ts'
import { buildLabel, describeBuild, readBuildStamp } from './diagnostics/buildStamp.ts'
import { createLogger } from './diagnostics/diagnostics.ts'
import { handleUncaughtErrors, messageOf } from './errors.ts'
import { profileProblem, readLaunch } from './launch.ts'
import { linkFromArgv, openExternal } from './links.ts'
import type { Platform } from './platform.ts'
import { createApiProxy } from './proxy/apiProxy.ts'
import { registerProtocol } from './proxy/appScheme.ts'
import { createFetchUpstream } from './proxy/upstream.ts'
import { runToolAdapter } from './toolAdapter.ts'
import { createMainWindow } from './window/mainWindow.ts'
import { createPageBridge } from './window/pageBridge.ts'

/** Where the built app lies; all absolute. */
export type DesktopPaths = {
  /** The folder of the page bundle, which holds `index.html`. */
  pages: string
  /** The built bridge script, `preload.cjs`. The build stamp lies beside it. */
  preload: string
  /** The folder of icons and sounds. */
  resources: string
}

/** Starts the desktop process. Call it in the first turn of the program, before the platform is ready. */
export function startDesktop(platform: Platform, paths: DesktopPaths): void {
  if (process.argv.includes('--zelto-artifacts-mcp')) void runToolAdapter(platform.app)
  else startApp(platform, paths)
}

function startApp(platform: Platform, paths: DesktopPaths): void {
  const { app } = platform
  const { pages, devServer, profile, ownProfile } = readLaunch(app, paths.pages, process.env)
  const problem = profileProblem(profile)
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

  const controllers = createAbsentControllers()
  let quitting = false
  const chat = createMainWindow({
    platform,
    preload: paths.preload,
    icon: join(paths.resources, 'icon.png'),
    profile,
    devServer,
    controllers,
    quitting: () => quitting,
    openLink: url => openExternal(platform.shell, url),
    logger,
  })
  const accounts = createAccounts({ platform, folder: profile, followers: controllers, showWindow: chat.show, log })

  platform.protocol.registerSchemesAsPrivileged([
    {
      scheme: 'zelto',
      privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true, corsEnabled: true },
    },
  ])
  const bridge = createPageBridge({ ipcMain: platform.ipcMain, chat, room: controllers.room, devServer })
  const build = {
    version,
    packaged: app.isPackaged,
    ...(stamp ?? { sha: null, shortSha: null, dirty: null, branch: null, builtAt: null }),
  }
  registerChannels(bridge.handle, { accounts, controllers, build, log })

  // The instance that holds the lock gets this launch's command line.
  if (!app.requestSingleInstanceLock()) return app.quit()
  controllers.screenshots.sweep()

  /** Only the sign-in being waited for takes a link so far. */
  const routeLink = (url: string | null) => {
    if (url) void accounts.browserSignIn.acceptHandoff(url)
  }
  app.on('second-instance', (_event, argv) => {
    chat.show()
    routeLink(linkFromArgv(argv))
  })
  app.on('open-url', (event, url) => {
    event.preventDefault()
    routeLink(url)
  })
  app.on('before-quit', () => {
    controllers.artifacts.close()
    quitting = true
    void controllers.portal.end()
    controllers.room.close()
    accounts.browserSignIn.cancel()
    controllers.drive.teardown()
    controllers.linkedFolder.stop()
    controllers.screenshots.stop()
  })
  app.on('window-all-closed', () => {
    if (platform.os !== 'darwin' && !controllers.tray.shown()) app.quit()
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
    const spelling = controllers.spellCheck.languages.join(', ') || 'system'
    const system = `${platform.versions.runtime} ${platform.os} ${process.arch}`
    log('info', `start ${version} build ${describeBuild(stamp)} ${system}; spellcheck ${spelling}`)
    if (!accounts.remembers()) {
      log('warning', 'secure storage: none, so nobody stays signed in. Install or unlock a keyring and start again.')
    }
    bridge.guardPermissions(platform.session.defaultSession)
    const fetchUpstream = createFetchUpstream(platform.net)
    const proxyApi = createApiProxy({ accounts, fetchUpstream, devServer, log })
    registerProtocol({ protocol: platform.protocol, pages, accounts, proxyApi, devServer })
    chat.start()
    routeLink(linkFromArgv(process.argv))
    app.on('activate', chat.show)
  }
  void app.whenReady().then(ready)
}
