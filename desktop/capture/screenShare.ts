/**
 * A page that asks to capture the screen gets nothing unless this process answers. So a small window of ours asks the
 * person first what to share; the page sees that and no more.
 */
import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import { APP_ORIGIN } from '../../common/bridge.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import { messageOf } from '../errors.ts'
import type { PickerSource } from '../picker/records.ts'
import type { BridgeEvent, CaptureSource, CaptureStreams, Platform, PlatformImage, PlatformWindow } from '../platform.ts'
import { assetPath } from '../policy.ts'
import type { Handle } from '../window/pageBridge.ts'
import { SCREEN_SETTINGS_URL } from './screenshots.ts'

export const PICKER_PATH = '/screen-picker/'
const PICKER_TITLE = 'Del skjerm · Zelto Chat'
const PICKER_CSP =
  "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src data:; base-uri 'none'; form-action 'none'"
const MIME: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
}

/** The request that is being answered. `window` comes once the sources are listed. */
type Open = { window: PlatformWindow | null; sources: CaptureSource[]; answer(source: CaptureSource | null): void }

/** Lets the app's own pages share the screen, after the person has chosen what. */
export function installScreenShare(options: {
  platform: Pick<Platform, 'desktopCapturer' | 'dialog' | 'ipcMain' | 'os' | 'session' | 'shell' | 'Window'>
  /** The built bridge script of the picker's page. */
  preload: string
  /** The window that the picker belongs to. */
  parent: () => PlatformWindow | null
  handle: Handle
  log: Log
}): void {
  const { platform, preload, parent, handle, log } = options
  let open: Open | null = null

  platform.session.defaultSession.setDisplayMediaRequestHandler((request, callback) => {
    const { frame, securityOrigin, videoRequested, audioRequested } = request
    // A frame within a page holds foreign content, whatever origin it names.
    const isPage = frame !== null && frame.parent === null
    if (open || !isPage || !videoRequested || !appScreenShareAllowed(securityOrigin)) return callback(null)
    // Taken before the sources are listed, or a second request in that moment would take the picker from the first.
    const opened: Open = {
      window: null,
      sources: [],
      answer(source) {
        if (open !== opened) return
        open = null
        if (opened.window && !opened.window.isDestroyed()) opened.window.close()
        callback(source && pickerStreams(source, audioRequested, platform.os))
      },
    }
    open = opened
    void ask(opened)
  })

  async function ask(request: Open): Promise<void> {
    try {
      const listed = await platform.desktopCapturer.getSources({
        types: ['screen', 'window'],
        thumbnailSize: { width: 320, height: 200 },
        fetchWindowIcons: true,
      })
      request.sources = listed.filter(({ name }) => name !== PICKER_TITLE)
    } catch (error) {
      log('error', `screen share: could not list sources: ${messageOf(error)}`)
      if (platform.os === 'darwin') void tellRefused()
    }
    if (open !== request) return
    if (request.sources.length === 0) return request.answer(null)
    const owner = parent()
    const window = openPicker(owner)
    request.window = window
    // Whoever asked is gone with it, and a picker left behind would refuse everybody after them.
    const cancel = () => request.answer(null)
    owner?.once('closed', cancel)
    window.once('closed', () => {
      owner?.removeListener('closed', cancel)
      cancel()
    })
    window.loadURL(APP_ORIGIN + PICKER_PATH).catch(() => request.answer(null))
  }

  /** macOS lists nothing without the right to see the screen. To the page that looks as if the person had cancelled. */
  async function tellRefused(): Promise<void> {
    try {
      const { response } = await platform.dialog.showMessageBox({
        parent: parent(),
        message: 'Zelto har ikke tilgang til å dele skjermen.',
        detail: 'Slå på Zelto under Personvern og sikkerhet → Skjermopptak, og start Zelto på nytt.',
        buttons: ['Systeminnstillinger', 'Ikke nå'],
        cancelId: 1,
      })
      if (response === 0) await platform.shell.openExternal(SCREEN_SETTINGS_URL)
    } catch (error) {
      log('error', `screen share: could not tell why: ${messageOf(error)}`)
    }
  }

  function openPicker(owner: PlatformWindow | null): PlatformWindow {
    const window = new platform.Window({
      title: PICKER_TITLE,
      width: 720,
      height: 520,
      minWidth: 480,
      minHeight: 360,
      show: false,
      backgroundColor: '#152022',
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      webPreferences: { preload, sandbox: true, contextIsolation: true, nodeIntegration: false },
    })
    window.setParentWindow(owner)
    window.removeMenu()
    window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
    window.webContents.on('will-navigate', event => event.preventDefault())
    window.webContents.on('will-redirect', event => event.preventDefault())
    window.once('ready-to-show', () => window.show())
    return window
  }

  /** The open request, when its picker's own page is asking. */
  function requestOf({ sender, senderFrame }: BridgeEvent): Open | null {
    const isPicker = open?.window?.webContents === sender && senderFrame !== null && senderFrame === sender.mainFrame
    return isPicker ? open : null
  }

  platform.ipcMain.handle('zelto:screen-picker:sources', event => requestOf(event)?.sources.map(describeSource) ?? [])
  platform.ipcMain.handle('zelto:screen-picker:pick', (event, id) => {
    const request = requestOf(event)
    const source = request?.sources.find(one => one.id === id) ?? null
    request?.answer(source)
    return source !== null
  })
  platform.ipcMain.handle('zelto:screen-picker:cancel', event => {
    requestOf(event)?.answer(null)
    return true
  })
  handle('zelto:screenShare:dismiss', () => {
    open?.answer(null)
    return true
  }, true)
}

/** Whether a page of this origin may ask; engines differ in whether the origin ends with a slash. */
export function appScreenShareAllowed(securityOrigin: string): boolean {
  return securityOrigin === APP_ORIGIN || securityOrigin === `${APP_ORIGIN}/`
}

/** Only Windows can capture what the machine plays. */
export function pickerStreams(source: CaptureSource, audioRequested: boolean, os: NodeJS.Platform): CaptureStreams {
  return { video: source, ...(audioRequested && os === 'win32' && { audio: 'loopback' as const }) }
}

function describeSource({ id, name, thumbnail, appIcon }: CaptureSource): PickerSource {
  const address = (image: PlatformImage | null) => (image && !image.isEmpty() ? image.toDataURL() : null)
  return {
    id,
    name,
    kind: id.startsWith('screen:') ? 'screen' : 'window',
    thumbnail: address(thumbnail),
    icon: address(appIcon),
  }
}

/** A file of the picker's page, which lies in `folder`. */
export async function servePicker(folder: string, pathname: string): Promise<Response> {
  const path = assetPath(folder, `/${pathname.slice(PICKER_PATH.length)}`)
  const content = path && (await readFile(path).catch(() => null))
  if (!content) return new Response('Not found', { status: 404 })
  return new Response(content, {
    headers: {
      'content-type': MIME[extname(path)] ?? 'application/octet-stream',
      'content-security-policy': PICKER_CSP,
      'x-content-type-options': 'nosniff',
    },
  })
}
