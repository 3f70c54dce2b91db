/** What a thousand vouchers cost while somebody works through them, and a large original beside them. */
import { randomBytes } from 'node:crypto'
import type { Page } from 'playwright-core'
import { document as letter } from '../workspace-server/sample/files.ts'
import { createTransport } from '../workspace-server/testing/transport.ts'
import { createWorkspace, type Workspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'

/**
 * Fills a workspace in this process with a thousand more vouchers and an original of 5 MB, opens
 * its page and counts the voucher rows drawn by a refresh and by a step to the next voucher. Each
 * call of countDrawn answers the count since the one before and starts anew, so an action is
 * measured by a call on either side of it. Last, the time to show the original is set against that
 * of a bare frame. The data goes straight into the database before the page opens, so its first
 * reading has it all.
 */
const VOUCHERS = 1000
const ORIGINAL_BYTES = 5 * 1024 * 1024

export default async function measureVouchers(): Promise<Measurement[]> {
  const workspace = createWorkspace()
  fillQueue(workspace)
  storeOriginal(workspace)
  const page = await openPage(workspace, workspace.people[0]!.email)
  try {
    await page.setViewportSize({ width: 1400, height: 900 })
    await page.getByRole('tab', { name: 'Bilag' }).click()
    await page.locator('[data-voucher][aria-current]').waitFor()
    // The answer is not needed: this call puts the probe in place and starts the count at 0.
    await countDrawn(page)
    // Waiting begins before the click, so that a quick answer is not missed. The same goes for the
    // card further down.
    const update = page.waitForResponse(answer => answer.url().includes('/queue'))
    await page.getByRole('button', { name: 'Oppdater' }).click()
    await update
    await page.getByRole('button', { name: 'Oppdater' }).waitFor()
    const refreshed = await countDrawn(page)

    await page.locator('[data-voucher][aria-current]').press('ArrowDown')
    const card = page.waitForResponse(answer => answer.url().includes('/card'))
    await page.keyboard.press('Enter')
    await card
    // Leaves time for what is drawn after the answer has come, so that it still falls into the
    // count.
    await page.waitForTimeout(300)
    // Covers the arrow key and Enter together. Two rows are enough for one to lose the mark and
    // another to gain it.
    const chosen = await countDrawn(page)

    const ratio = await compareOriginal(page, workspace)
    return [
      { what: `rows drawn by a refresh without news, ${VOUCHERS} vouchers`, value: String(refreshed), aim: '0', reached: refreshed === 0 },
      { what: `rows drawn for the next voucher of ${VOUCHERS}`, value: String(chosen), aim: '2', reached: chosen === 2 },
      {
        what: 'an original of 5 MB on the screen',
        value: `${ratio.toFixed(2)} times the same file in a bare frame`,
        aim: 'at most 1.5',
        reached: ratio <= 1.5,
      },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

function fillQueue({ core: { db } }: Workspace): void {
  // One voucher of the company is the pattern for all the copies, so at least one must be there
  // already.
  const { voucher } = db.get<{ voucher: string }>(`SELECT voucher FROM vouchers WHERE company = 'solbakken' LIMIT 1`)!
  // A single transaction commits once instead of a thousand times.
  db.transaction(() => {
    for (let index = 0; index < VOUCHERS; index += 1) {
      // The copies get the numbers 30000 to 30999, in the column as well as inside the stored
      // JSON.
      const doc = String(30_000 + index)
      const copy = JSON.stringify({ ...(JSON.parse(voucher) as object), doc, batch_no: doc })
      db.run(`INSERT INTO vouchers (company, doc, status, voucher) VALUES ('solbakken', ?, 'til-godkjenning', ?)`, doc, copy)
    }
  })
}

/** A paper whose bytes nothing can press together. */
function storeOriginal({ core: { bodies, db } }: Workspace): void {
  const page = Buffer.from(letter('stor.pdf', ['Stor faktura']).bytes)
  // Each random byte becomes two hex digits, so 2,621,440 of them fill 5,242,880 bytes. The
  // percent sign opens a PDF comment that lasts to the line end, and hex holds no line end of its
  // own. It goes in after 9 bytes, the length of a header such as %PDF-1.4 with its newline.
  const filling = Buffer.from(`%${randomBytes(ORIGINAL_BYTES / 2).toString('hex')}\n`)
  // What lies behind the first line moves no page: the table of places is made anew by the viewer.
  bodies.put('large', Buffer.concat([page.subarray(0, 9), filling, page.subarray(9)]))
  // The document keeps its id, by which the bare frame's route asks for the same bytes.
  db.run(`UPDATE inbox_documents SET body = 'large', title = 'Stor faktura' WHERE document_id = 'dok-mel-mai'`)
}

/** How many rows were drawn since the last time. */
const countDrawn = (page: Page) =>
  page.evaluate(() => {
    const counting = window as unknown as { drawn?: number; __zeltoRenderProbe?: (component: string) => void }
    const { drawn = 0 } = counting
    counting.drawn = 0
    counting.__zeltoRenderProbe = component => {
      if (component === 'VoucherRow') counting.drawn = (counting.drawn ?? 0) + 1
    }
    return drawn
  })

/** From the moment in which its place is there, against a frame that fetches the same file itself. */
async function compareOriginal(page: Page, workspace: Workspace): Promise<number> {
  const transport = createTransport(workspace, workspace.people[0]!.email)
  // The page's request for this address is answered here with the content from the workspace. The
  // star at the end lets the round's query through.
  await page.route('**/bare.pdf*', async route => {
    // The same way as every other call of the page takes here.
    const headers = await route.request().allHeaders()
    const answer = await transport('/api/documents/dok-mel-mai/content?company=solbakken', { headers })
    await route.fulfill({ body: Buffer.from(await answer.arrayBuffer()), contentType: 'application/pdf' })
  })
  await page.getByRole('tab', { name: 'Dokumenter' }).click()
  await page.locator('[data-document]').first().waitFor()
  const loaded = (isBare: boolean, round: number) =>
    page.evaluate(async ({ isBare, round }) => {
      const row = [...document.querySelectorAll<HTMLElement>('[data-document]')].find(one => one.textContent?.includes('Stor faktura'))!
      let began = 0
      // The clock starts when a figure or frame appears, not at the click. A figure or frame left
      // over from an earlier round would start it too soon.
      const observer = new MutationObserver(() => {
        if (!began && document.querySelector('figure, iframe')) began = performance.now()
      })
      observer.observe(document.body, { childList: true, subtree: true })
      // The load event of a frame does not bubble, so the document hears it only in the capture
      // phase, which the third argument asks for. Loads of images and the like are passed over.
      const frameIsThere = new Promise<void>(done => {
        const hear = ({ target }: Event) => {
          if (!(target instanceof HTMLIFrameElement)) return
          document.removeEventListener('load', hear, true)
          done()
        }
        document.addEventListener('load', hear, true)
      })
      // Made in both cases but attached only for the bare one. The round in the address makes each
      // a new request rather than one from the cache.
      const bare = Object.assign(document.createElement('iframe'), { src: `/bare.pdf?${round}` })
      bare.style.cssText = 'position: fixed; inset: 100px; width: 600px; height: 600px'
      if (isBare) document.body.append(bare)
      else row.click()
      await frameIsThere
      observer.disconnect()
      const took = performance.now() - began
      bare.remove()
      return took
    }, { isBare, round })
  const times: { bare: number[]; ours: number[] } = { bare: [], ours: [] }
  // The two kinds take turns, so a slow spell of the machine falls on both. Escape closes the
  // app's view before the next round.
  for (let round = 0; round < 9; round += 1) {
    times.bare.push(await loaded(true, round))
    times.ours.push(await loaded(false, round))
    await page.keyboard.press('Escape')
  }
  // Index 4 is the middle of nine, so it has to change along with the number of rounds. Medians of
  // 300 and 200 ms give 1.50, which still reaches the aim.
  const middle = (all: number[]) => all.toSorted((a, b) => a - b)[4]!
  return middle(times.ours) / middle(times.bare)
}
