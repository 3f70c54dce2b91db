/** What it costs to scroll through ten thousand messages of every kind, beside a page that has nothing to draw. */
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'
import { emptyPage, framesOfScrolling, overlongFrames, summary } from './scrolling.ts'

export default async function measureThread(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'full' })
  const page = await openPage(workspace, workspace.people[0]!.email)
  try {
    await page.getByRole('list', { name: 'Samtaler' }).getByText('Drift', { exact: true }).click()
    // The wheel turns what lies under the pointer, so that has to be over the messages.
    await page.getByRole('region', { name: 'Meldinger' }).hover()
    // Wheels upwards until the row m-1 is in the document, with 20 ms between tries for more to be
    // drawn. The rolling afterwards goes down, so it has to start far up.
    while ((await page.locator('[data-row="m-1"]').count()) === 0) {
      await page.mouse.wheel(0, -100_000)
      await page.waitForTimeout(20)
    }
    const thread = summary(await framesOfScrolling(page))
    const overlong = await overlongFrames(page)
    // Has to come last, for emptyPage replaces the contents of the same tab. Its figures show what
    // this machine manages with nothing to draw: with 0.5 % late frames there, the thread may have
    // 1.5 %.
    const empty = summary(await framesOfScrolling(await emptyPage(page)))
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
      {
        what: 'of 1,000 frames of a fast wheel, those for which the page itself works too long',
        value: overlong.toFixed(0),
        aim: 'at most 15',
        reached: overlong <= 15,
      },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}
