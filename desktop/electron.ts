/** The app on Electron: hands its own objects to the desktop process. The compiler proves that they fit. */
import * as electron from 'electron'
import type { Platform } from './platform.ts'

export const platform: Platform = {
  os: process.platform,
  versions: {
    runtime: `Electron ${process.versions.electron}`,
    engine: `Chromium ${process.versions.chrome}`,
    script: `Node ${process.versions.node}`,
  },
  app: electron.app,
  Window: electron.BrowserWindow,
  session: electron.session,
  net: {
    request: options => electron.net.request({ ...options, session: options.session as electron.Session }),
  },
  protocol: electron.protocol,
  ipcMain: electron.ipcMain,
  safeStorage: electron.safeStorage,
  screen: electron.screen,
  nativeTheme: electron.nativeTheme,
  dialog: electron.dialog,
  shell: electron.shell,
}
