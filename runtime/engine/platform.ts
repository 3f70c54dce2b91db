import { join } from 'node:path'
import type { Platform, PlatformIpc, SecureStorage, WindowOptions } from '../../desktop/platform.ts'
import { keyHash, type HostMap } from '../network/hosts.ts'
import { createNet } from '../network/request.ts'
import { createSessions, type NetworkSessions } from '../network/sessions.ts'
import { createAddresses } from './addresses.ts'
import { App } from './app.ts'
import { findEngine, startEngine, type Engine } from './chromium.ts'
import { openExternal, showErrorBox } from './desktopServices.ts'
import { loadHelper, type EngineHelper } from './helper.ts'
import { startSchemeServer, type SchemeHandler, type SchemeServer } from './schemeServer.ts'
import { Theme } from './theme.ts'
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
}

/** Everything that has to be there before a window can open. */
type Machine = {
  engine: Engine
  helper: EngineHelper
  safeStorage: SecureStorage
  schemeServer: SchemeServer
  sessions: NetworkSessions
}

/** The desktop platform on an installed Chromium. */
export function createPlatform(world: PlatformWorld): Platform & { app: App } {
  const addresses = createAddresses()
  const schemeHandlers = new Map<string, SchemeHandler>()
  const channels = new Map<string, ChannelHandler>()
  const windows = new Set<BrowserWindow>()
  const theme = new Theme(scheme => windows.forEach(window => window.webContents.showColorScheme(scheme)))
  let booting: Promise<Machine> | undefined
  let booted: Machine | undefined

  const app = new App({
    ...world,
    async boot() {
      booted = await (booting = boot())
    },
    async shutDown() {
      const machine = await booting?.catch(() => null)
      await machine?.engine.close()
      machine?.schemeServer.close()
    },
  })

  async function boot(): Promise<Machine> {
    const profile = app.getPath('userData')
    const executable = findEngine(process.env)
    const [schemeServer] = await Promise.all([startSchemeServer(addresses, schemeHandlers), world.ensureDisplay()])
    // The engine comes first: while secure storage opens, no other program may start.
    const starting = startEngine({
      executable,
      profile: join(profile, 'Engine'),
      title: app.getName(),
      flags: [...networkFlags(schemeServer, world.hosts), ...runFlags(app)],
    })
    const [engine, safeStorage] = await Promise.all([starting, world.openSecureStorage(profile)])
    theme.systemChanged(engine.prefersDark)
    return {
      engine,
      helper: loadHelper(engine.browser, join(profile, 'Engine', 'helper'), {
        windowChanged: changed => windows.forEach(window => window.windowChanged(changed)),
        focusChanged: id => windows.forEach(window => window.focusChanged(id)),
        zoomChanged: (targetId, factor) => windows.forEach(window => window.webContents.zoomChanged(targetId, factor)),
      }),
      safeStorage,
      schemeServer,
      sessions: createSessions({ dir: app.getPath('sessionData'), secureStorage: safeStorage, hosts: world.hosts }),
    }
  }

  function machine(): Machine {
    if (!booted) throw new Error('This can be used only when the app is ready')
    return booted
  }

  function windowWorld(): WindowWorld {
    const { engine, helper, schemeServer, sessions } = machine()
    return {
      addresses,
      schemeServer,
      session: sessions.defaultSession,
      openPage: engine.openPage,
      workArea: () => engine.displays[0]!.workArea,
      setZoomFactor: helper.setZoomFactor,
      colorSchemeChanged: isDark => theme.systemChanged(isDark),
      async invoke(event, channel, args) {
        const handler = channels.get(channel)
        if (!handler) throw new Error(`No handler registered for '${channel}'`)
        return handler(event, ...args)
      },
    }
  }

  return {
    os: process.platform,
    versions: {
      runtime: `Runtime ${world.version}`,
      get engine() {
        return booted?.engine.version ?? 'Chromium'
      },
      script: `Node ${process.versions.node}`,
    },
    app,
    Window: class extends BrowserWindow {
      constructor(options: WindowOptions) {
        super(windowWorld(), options)
        this.webContents.showColorScheme(theme.forced)
        windows.add(this)
        this.once('closed', () => windows.delete(this))
        app.add(this)
      }
    },
    session: {
      get defaultSession() {
        return machine().sessions.defaultSession
      },
      fromPartition: partition => machine().sessions.fromPartition(partition),
    },
    net: createNet(world.hosts),
    protocol: {
      registerSchemesAsPrivileged: schemes => schemes.forEach(({ scheme }) => addresses.declare(scheme)),
      handle: (scheme, handler) => void schemeHandlers.set(scheme, handler),
    },
    ipcMain: { handle: (channel, handler) => void channels.set(channel, handler) },
    safeStorage: {
      isEncryptionAvailable: () => machine().safeStorage.isEncryptionAvailable(),
      encryptString: text => machine().safeStorage.encryptString(text),
      decryptString: bytes => machine().safeStorage.decryptString(bytes),
      getSelectedStorageBackend: () => machine().safeStorage.getSelectedStorageBackend?.() ?? 'unknown',
    },
    screen: {
      getPrimaryDisplay: () => machine().engine.displays[0]!,
      getAllDisplays: () => machine().engine.displays,
    },
    nativeTheme: theme,
    dialog: { showErrorBox: (title, text) => showErrorBox(booted?.engine, title, text) },
    shell: { openExternal },
  }
}

type ChannelHandler = Parameters<PlatformIpc['handle']>[1]

/** Leads the names of our schemes and of a local workspace to their ports, with exactly their certificates. */
function networkFlags({ port, keyHash: ownKey }: SchemeServer, hosts: HostMap): string[] {
  const rules = [`MAP *.internal:443 127.0.0.1:${port}`]
  for (const host of hosts) rules.push(`MAP *${host.suffix}:443 127.0.0.1:${host.port}`)
  const keys = [ownKey, ...hosts.map(({ certificate }) => keyHash(certificate))]
  return [`--host-resolver-rules=${rules.join(',')}`, `--ignore-certificate-errors-spki-list=${keys.join(',')}`]
}

function runFlags(app: App): string[] {
  const debuggingPort = app.isPackaged ? '' : app.commandLine.getSwitchValue('remote-debugging-port')
  return [
    ...(debuggingPort ? [`--remote-debugging-port=${debuggingPort}`] : []),
    ...(app.usesGraphicsHardware ? [] : ['--disable-gpu']),
  ]
}
