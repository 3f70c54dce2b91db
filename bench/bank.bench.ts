/** What a company with many entries and payments costs: an answer without news, and a fast wheel through the entries. */
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'
import { emptyPage, overlongFrames } from './scrolling.ts'

const [ENTRIES, PAYMENTS] = [2000, 200]

export default async function measureBank(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'small' })
  const { db } = workspace.core
  // All the rows are in place before the page is opened, so the first load brings them and a later
  // reload has nothing new.
  db.transaction(() => {
    for (let count = 1; count <= ENTRIES; count += 1) {
      db.run(
        `INSERT INTO bank_entries (company, account, day, cents, name, is_booked, is_signed)
         VALUES ('solbakken', 'drift', '2026-01-01', ?, ?, 1, 1)`,
        count * 100,
        `Kunde ${count}`,
      )
    }
    // Each payment is a copy of the seeded row 'kaffe' under an id of its own. The INSERT names no
    // columns, so the SELECT has to list them in the order of the table.
    for (let count = 1; count <= PAYMENTS; count += 1) {
      db.run(
        `INSERT INTO payments SELECT company, ?, account, to_name, cents, due_date, status, status_at, status_reason_text,
           created_by, kid, approval, settles_at FROM payments WHERE payment_id = 'kaffe'`,
        `kaffe-${count}`,
      )
    }
  })
  const page = await openPage(workspace, workspace.people[0]!.email)
  try {
    await page.getByRole('tab', { name: 'Pay' }).click()
    await page.getByRole('region', { name: 'Bokført saldo · NOK' }).waitFor()
    const drawn: number[] = []
    for (const view of ['Oversikt', 'Betalinger', 'Bevegelser']) {
      await page.getByRole('tab', { name: view }).click()
      // Drawing that still follows the change of tab has to be over before the counter is set, or
      // it would count as drawn for the answer.
      await page.waitForTimeout(300)
      await page.evaluate(() => {
        // The count lives on window because a later evaluate call reads it. Each view starts again
        // from 0.
        const counted = Object.assign(window, { drawn: 0 })
        window.__zeltoRenderProbe = () => (counted.drawn += 1)
      })
      // The wait is set up before the press, since an answer that came in between would be missed.
      const answered = page.waitForResponse(response => response.url().includes('/zelto-pay/summary'))
      await page.getByRole('button', { name: 'Last inn på nytt' }).click()
      await answered
      // The answer has arrived, but what the page draws for it may come a little later and has to
      // be counted too.
      await page.waitForTimeout(300)
      drawn.push(await page.evaluate(() => (window as unknown as { drawn: number }).drawn))
    }
    // The loop ended on the entries, which are still open. A wheel acts on what lies under the
    // pointer, so the pointer goes there first.
    await page.mouse.move(600, 500)
    const late = await overlongFrames(page)
    // The empty page shows how many late frames come from the machine and the browser. With 5
    // there, 15 on the page still reach the aim and 16 don't.
    const floor = await overlongFrames(await emptyPage(page))
    return [
      {
        what: `rows drawn for an answer without news, with ${ENTRIES} entries and ${PAYMENTS} payments`,
        value: `${drawn.join(', ')} in the overview, the payments, the entries`,
        aim: '0',
        reached: drawn.every(count => count === 0),
      },
      {
        what: `frames in a thousand that the page makes late, scrolling through ${ENTRIES} entries`,
        value: `${late.toFixed(0)}, on an empty page ${floor.toFixed(0)}`,
        aim: 'at most 10 more than on the empty page',
        reached: late <= floor + 10,
      },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}
