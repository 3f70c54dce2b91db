import { randomBytes } from 'node:crypto'
import type { CaptureSource, Platform } from '../../desktop/platform.ts'
import { Image } from './images.ts'
import type { PageContents } from './webContents.ts'

const SCREEN = 'screen:0:0'
/** A page whose title holds this is captured in place of the screen; nobody can name one so by chance. */
const MARK = `[${randomBytes(8).toString('hex')}]`

/** Without these the engine would ask the person a second time, with a window of its own. */
export const CAPTURE_FLAGS = ['--auto-select-screen-capture-source', `--auto-select-tab-capture-source-by-title=${MARK}`]

/** The screen and the app's own windows, as what can be captured. `pages` answers those that are open now. */
export function createCapturer(pages: () => PageContents[]) {
  const sources = new Map<PageContents, string>()
  let last = 0

  /** A page's own number, the same each time. */
  function idOf(page: PageContents): string {
    const id = sources.get(page) ?? `window:${++last}:0`
    sources.set(page, id)
    return id
  }

  async function describe(page: PageContents): Promise<CaptureSource> {
    const [name, thumbnail] = await Promise.all([page.title(), page.thumbnail()])
    return { id: idOf(page), name, thumbnail: new Image(thumbnail), appIcon: null }
  }

  return {
    async getSources({ types }: Parameters<Platform['desktopCapturer']['getSources']>[0]): Promise<CaptureSource[]> {
      const open = pages()
      const windows = types.includes('window') ? open.map(describe) : []
      if (!types.includes('screen') || !open[0]) return Promise.all(windows)
      const picture = await open[0].evaluateApart(photographScreen)
      const thumbnail = new Image(Buffer.from(picture.replace(/^.*,/, ''), 'base64'))
      return Promise.all([{ id: SCREEN, name: 'Hele skjermen', thumbnail, appIcon: null }, ...windows])
    },
    /** Gets the engine to capture `source` next; answers what ends that. */
    async aim(source: CaptureSource): Promise<() => void> {
      const page = pages().find(one => sources.get(one) === source.id)
      if (!page && source.id !== SCREEN) throw new Error('The window is gone')
      if (!page) return () => {}
      await page.evaluate(`document.title += ${JSON.stringify(MARK)}`)
      return () => {
        page.evaluate(`document.title = document.title.replace(${JSON.stringify(MARK)}, '')`).catch(() => {})
      }
    },
  }
}

/** Runs in a page. */
async function photographScreen(): Promise<string> {
  const stream = await navigator.mediaDevices.getDisplayMedia()
  try {
    const video = document.createElement('video')
    video.muted = true
    video.srcObject = stream
    await video.play()
    // The engine's own question flashes up and answers itself; it should be gone from the picture.
    await new Promise(resolve => setTimeout(resolve, 250))
    const canvas = document.createElement('canvas')
    canvas.width = 320
    canvas.height = (320 * video.videoHeight) / video.videoWidth
    canvas.getContext('2d')!.drawImage(video, 0, 0, canvas.width, canvas.height)
    return canvas.toDataURL('image/jpeg')
  } finally {
    stream.getTracks().forEach(track => track.stop())
  }
}
