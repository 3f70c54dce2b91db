/** The frames of a fast wheel, to be held against those of a page that has nothing to draw. */
import type { CDPSession, Page } from 'playwright-core'

const FRAME_MS = 1000 / 60
/** Pixels, and pixels in a second. */
const [FAR, FAST] = [60_000, 6000]

/** Rolls what stands in the middle of the window, the way a wheel does: the engine scrolls first, and the page follows. */
export async function framesOfScrolling(page: Page): Promise<number[]> {
  await page.evaluate(() => {
    const noted = Object.assign(window, { frames: [] as number[] })
    const note = (time: number) => {
      noted.frames.push(time)
      requestAnimationFrame(note)
    }
    requestAnimationFrame(note)
  })
  const engine = await page.context().newCDPSession(page)
  await roll(page, engine)
  await engine.detach()
  const times = await page.evaluate(() => (window as unknown as { frames: number[] }).frames)
  return times.slice(1).map((time, index) => time - times[index]!)
}

async function roll(page: Page, engine: CDPSession): Promise<void> {
  const { width, height } = page.viewportSize()!
  await engine.send('Input.synthesizeScrollGesture', {
    x: width / 2, y: height / 2, yDistance: -FAR, speed: FAST, gestureSourceType: 'mouse',
  })
}

export const summary = (frames: number[]) => ({
  slowest: Math.max(...frames),
  late: frames.filter(time => time > FRAME_MS * 1.5).length / frames.length,
})

type TraceEvent = { name: string; pid: number; tid: number; tdur?: number; args: { name?: string } }

/**
 * Of a thousand frames of a fast wheel, those for which the page itself works longer than a frame may take. Only its
 * own time counts, so that a busy machine makes no difference.
 */
export async function overlongFrames(page: Page): Promise<number> {
  const engine = await page.context().newCDPSession(page)
  const events: TraceEvent[] = []
  engine.on('Tracing.dataCollected', ({ value }) => events.push(...(value as unknown as TraceEvent[])))
  await engine.send('Tracing.start', { categories: 'toplevel', transferMode: 'ReportEvents' })
  await roll(page, engine)
  const complete = new Promise(done => engine.once('Tracing.tracingComplete', done))
  await engine.send('Tracing.end')
  await complete
  await engine.detach()
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid}:${tid}`
  const pages = new Set(events.filter(({ args }) => args.name === 'CrRendererMain').map(threadOf))
  const tasks = events.filter(event => event.name === 'ThreadControllerImpl::RunTask' && pages.has(threadOf(event)))
  if (tasks.length === 0) throw new Error('The engine names its tasks in another way now')
  const overlong = tasks.filter(({ tdur = 0 }) => tdur > FRAME_MS * 1000)
  const frames = ((FAR / FAST) * 1000) / FRAME_MS
  return (overlong.length / frames) * 1000
}

/** Turns the page into one that scrolls for free. */
export async function emptyPage(page: Page): Promise<Page> {
  await page.setContent('<div style="height: 1000000px; background: linear-gradient(red, blue)">')
  return page
}
