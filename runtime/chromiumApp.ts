/** The app on an installed Chromium: puts the platform together and hands it to the desktop process. */
import { join } from 'node:path'
import { profileProblem, readLaunch } from '../desktop/launch.ts'
import { version } from '../package.json'
import { createPlatform } from './engine/platform.ts'
import { ensureDisplay } from './machine/display.ts'
import { workspaceHosts } from './network/hosts.ts'

/** `build` is the folder of the built program. */
export async function startOnChromium(build: string): Promise<void> {
  try {
    const platform = createPlatform({
      argv: process.argv,
      version,
      isPackaged: false,
      hosts: workspaceHosts(process.env.ZELTO_WORKSPACE),
      ensureDisplay,
      // Its packages are read while the engine starts.
      openSecureStorage: async profile => (await import('./machine/secureStorage.ts')).openSecureStorage(profile),
      exit: code => process.exit(code),
      strict: Boolean(process.env.ZELTO_STRICT),
    })
    const { app } = platform
    endWith(app)
    const pages = join(build, 'dist')
    // The engine takes longest, so it starts while the desktop process is still being read.
    if (!profileProblem(readLaunch(app, pages, process.env)) && app.requestSingleInstanceLock()) void app.whenReady()
    const { startDesktop } = await import('../desktop/main.ts')
    startDesktop(platform, {
      pages,
      preload: join(build, 'preload.cjs'),
      program: join(build, 'chromium.js'),
      resources: join(build, '..', 'resources'),
    })
  } catch (error) {
    console.error(error instanceof Error ? error.message : error)
    process.exit(1)
  }
}

/** Ends the app when it is asked to, or when whoever started it has ended. */
function endWith(app: { end(): void; readonly isAskedToEnd: boolean }): void {
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => app.end())
  // A TERM to `npm start` doesn't reach this process; it only gets another parent.
  const parent = process.ppid
  const watch = setInterval(() => {
    if (process.ppid === parent) return
    clearInterval(watch)
    if (!app.isAskedToEnd) app.end()
  }, 500).unref()
}
