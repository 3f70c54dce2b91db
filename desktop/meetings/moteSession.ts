import { messageOf } from '../errors.ts'
import type { Log } from '../diagnostics/diagnostics.ts'
import type { CaptureSource, CaptureStreams, MenuEntry, Platform, PlatformSession, PlatformWindow } from '../platform.ts'
import { moteDisplayRequestAllowed, motePermissionAllowed } from './mote.ts'

const MOST_SOURCES = 30

/** Gives the meeting page in this window camera, microphone and the screen, and nobody else on the jar anything. */
export function configureMoteSession(
  jar: PlatformSession,
  window: PlatformWindow,
  { baseUrl }: { baseUrl: string },
  { platform, log }: { platform: Pick<Platform, 'desktopCapturer' | 'Menu' | 'os'>; log: Log },
): void {
  const { webContents } = window
  const isThis = (contents: unknown) => contents === webContents && !window.isDestroyed()

  jar.setPermissionRequestHandler((contents, permission, answer, { requestingUrl, mediaTypes }) =>
    answer(motePermissionAllowed(permission, requestingUrl || contents.getURL(), baseUrl, isThis(contents), mediaTypes)),
  )
  jar.setPermissionCheckHandler((contents, permission, origin, { requestingUrl, mediaType }) =>
    motePermissionAllowed(permission, requestingUrl || origin, baseUrl, isThis(contents), mediaType ? [mediaType] : []),
  )
  jar.setDisplayMediaRequestHandler(
    (request, callback) => {
      // No other window has this jar, so a frame without a parent is the page's own.
      const isPage = request.frame !== null && request.frame.parent === null && !window.isDestroyed()
      if (!moteDisplayRequestAllowed(request, baseUrl, isPage)) return callback(null)
      let isAnswered = false
      const answer = (streams: CaptureStreams | null) => {
        if (!isAnswered) callback(streams)
        isAnswered = true
      }
      const withSound = request.audioRequested && platform.os === 'win32'
      askForSource(source => answer(source && { video: source, ...(withSound && { audio: 'loopback' }) })).catch(error => {
        log('error', `meeting window: could not list sources: ${messageOf(error)}`)
        answer(null)
      })
    },
    { useSystemPicker: platform.os === 'darwin' },
  )

  async function askForSource(choose: (source: CaptureSource | null) => void): Promise<void> {
    const sources = await platform.desktopCapturer.getSources({
      types: ['screen', 'window'],
      thumbnailSize: { width: 320, height: 180 },
      fetchWindowIcons: true,
    })
    if (sources.length === 0 || window.isDestroyed()) return choose(null)
    const entries: MenuEntry[] = sources.slice(0, MOST_SOURCES).map(source => ({
      label: source.name || 'Skjerm',
      ...(source.appIcon && !source.appIcon.isEmpty() && { icon: source.appIcon.resize({ width: 16, height: 16 }) }),
      click: () => choose(source),
    }))
    const cancel: MenuEntry = { label: 'Avbryt skjermdeling', click: () => choose(null) }
    platform.Menu.buildFromTemplate([...entries, { type: 'separator' }, cancel]).popup({
      // Some systems tell of the closing before the choice.
      callback: () => void setTimeout(() => choose(null), 200),
    })
  }
}
