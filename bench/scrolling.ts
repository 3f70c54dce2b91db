/** The frames of a fast wheel, to be held against those of a page that has nothing to draw. */
import type { Page } from 'playwright-core'

const FRAME_MS = 1000 / 60

/** Put the pointer over what shall scroll. */
export async function framesOfScrolling(page: Page): Promise<number[]> {
  await page.evaluate(() => {
    const noted = Object.assign(window, { frames: [] as number[] })
    const note = (time: number) => {
      noted.frames.push(time)
      requestAnimationFrame(note)
    }
    requestAnimationFrame(note)
  })
  for (let step = 0; step < 400; step += 1) {
    await page.mouse.wheel(0, 120)
    await page.waitForTimeout(8)
  }
  const times = await page.evaluate(() => (window as unknown as { frames: number[] }).frames)
  return times.slice(1).map((time, index) => time - times[index]!)
}

export const summary = (frames: number[]) => ({
  slowest: Math.max(...frames),
  late: frames.filter(time => time > FRAME_MS * 1.5).length / frames.length,
})

/** Turns the page into one that scrolls for free. */
export async function emptyPage(page: Page): Promise<Page> {
  await page.setContent('<div style="height: 1000000px; background: linear-gradient(red, blue)">')
  return page
}
