/** What it costs to scroll through ten thousand messages of every kind, beside a page that has nothing to draw. */
import type { Page } from 'playwright-core'
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'

const FRAME_MS = 1000 / 60

export default async function measureThread(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'full' })
  const page = await openPage(workspace, workspace.people[0]!.email)
  try {
    await page.getByRole('list', { name: 'Samtaler' }).getByText('Drift', { exact: true }).click()
    await page.getByRole('region', { name: 'Meldinger' }).hover()
    while ((await page.locator('[data-row="m-1"]').count()) === 0) {
      await page.mouse.wheel(0, -100_000)
      await page.waitForTimeout(20)
    }
    const thread = summary(await framesOfScrolling(page))
    await page.setContent('<div style="height: 1000000px; background: linear-gradient(red, blue)">')
    const empty = summary(await framesOfScrolling(page))
    return [
      {
        what: 'slowest frame while scrolling through 10,000 messages',
        value: `${thread.slowest.toFixed(0)} ms, of an empty page ${empty.slowest.toFixed(0)} ms`,
        aim: 'at most 50 ms, or what the empty page takes',
        reached: thread.slowest <= Math.max(50, empty.slowest),
      },
      {
        what: 'late frames while scrolling through 10,000 messages',
        value: `${(thread.late * 100).toFixed(1)} %, of an empty page ${(empty.late * 100).toFixed(1)} %`,
        aim: 'at most 1 % more than of the empty page',
        reached: thread.late <= empty.late + 0.01,
      },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

async function framesOfScrolling(page: Page): Promise<number[]> {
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

const summary = (frames: number[]) => ({
  slowest: Math.max(...frames),
  late: frames.filter(time => time > FRAME_MS * 1.5).length / frames.length,
})
