/** What it costs to scroll through alerts about customers, whose cards ask how things stand now. */
import type { Page } from 'playwright-core'
import { createWorkspace, type Workspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'
import { overlongFrames } from './scrolling.ts'

const ALERTS = 300
const CUSTOMERS = 40
const COMPANY = 'solbakken'

/**
 * Fills the workspace before the page opens, then runs two scrolls and one check of movement in
 * the same page. The order counts: the channel whose cards fetch nothing gives the baseline for
 * the frames, and the highest number of reads is taken before the movement check causes reads of
 * its own.
 */
export default async function measureCredit(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'small' })
  const ingrid = workspace.people[0]!.email
  fill(workspace, ingrid)
  const page = await openPage(workspace, ingrid)
  /** By the minute of the page. */
  const reads = new Map<number, number>()
  page.on('request', request => {
    // The key is the value of minutes when the request goes out. With steps of two, the way up
    // through Varsler counts under 2 and the way down under 4, so the reads of one pass are not
    // added to those of the next.
    if (/credit-control\/customers\/\d+\?/.test(request.url())) reads.set(minutes, (reads.get(minutes) ?? 0) + 1)
  })
  try {
    const still = await openAndScroll(page, 'Uten tall')
    const live = await openAndScroll(page, 'Varsler')
    // With no reads at all, Math.max gets no arguments and gives -Infinity. The check for more
    // than 0 then fails the measurement, so a page that asks for nothing doesn't pass as a thrifty
    // one.
    const most = Math.max(...reads.values())
    const moved = await movement(page, workspace)
    return [
      {
        what: `reads a minute while scrolling through ${ALERTS} alerts about ${CUSTOMERS} customers`,
        value: String(most),
        aim: `at most ${CUSTOMERS}`,
        reached: most > 0 && most <= CUSTOMERS,
      },
      {
        what: 'of 1,000 frames, those for which the page works too long among these alerts',
        value: `${live.toFixed(0)}, among cards that fetch nothing ${still.toFixed(0)}`,
        aim: 'at most 5 more',
        reached: live <= still + 5,
      },
      {
        what: 'how far the alert that is read, the first in view, moves when the figures of those around it come',
        value: `${moved.toFixed(1)} px`,
        aim: '0 px',
        reached: moved < 1,
      },
    ]
  } finally {
    // Runs after a failed step too, so no browser outlives the run. The browser goes before the
    // workspace that answers its requests.
    await page.context().browser()?.close()
    workspace.close()
  }
}

/** Goes up to the first message and, when all that was read is a minute old, down with a fast wheel. */
async function openAndScroll(page: Page, title: string): Promise<number> {
  await page.getByRole('list', { name: 'Samtaler' }).getByText(title, { exact: true }).click()
  await page.getByRole('button', { name: `${title} — samtaledetaljer` }).waitFor()
  await page.getByRole('region', { name: 'Meldinger' }).hover()
  // Rows come into the page as the list scrolls, so the first message can't be waited for at once.
  // The wheel turns until its row exists, with 20 ms after each turn for the list to draw.
  while ((await page.locator('[data-row="m-1"]').count()) === 0) {
    await page.mouse.wheel(0, -2000)
    await page.waitForTimeout(20)
  }
  // Only now, at the top, does the clock move. Earlier, the rows met on the way up would count as
  // fresh again on the way down, and the second pass would have little to read.
  await passMinute(page)
  return overlongFrames(page)
}

/**
 * Shared by the whole module and never set back: the two scrolls and the movement check bring it
 * to 2, 4 and 6. It serves both as the page's offset from real time and as the key under which
 * reads are counted.
 */
let minutes = 0
/**
 * Adds before it calls the page, so requests are counted under the new minute from here on. The
 * first call sets the page's date 120,000 ms ahead of the real one. A fixed time stops only the
 * date; the page's timers go on running.
 */
const passMinute = (page: Page) => page.clock.setFixedTime(Date.now() + (minutes += 2) * 60_000)

/** Goes on to alerts whose figures have to be read again, from a server that takes its time. */
async function movement(page: Page, { core: { db }, faults }: Workspace): Promise<number> {
  // Some of the cards become higher than they were.
  db.run(`UPDATE credit_customers SET closure = '{"status":"scheduled","deadline":"2027-02-01"}' WHERE rowid % 2`)
  // The delay has to be longer than the 300 ms waited after the wheel below. The place of the row
  // is then noted while the old figures still stand, and the new ones come afterwards.
  faults.add({ path: '/credit-control/customers/', delay: 600 })
  await passMinute(page)
  await page.getByRole('region', { name: 'Meldinger' }).hover()
  await page.mouse.wheel(0, -3000)
  await page.waitForTimeout(300)
  // A handle holds on to the element itself. Looking the row up again later could find another
  // one, if the rows above had grown in the meantime.
  const read = await page.evaluateHandle(() => {
    const list = document.querySelector('[role=region][aria-label=Meldinger]')!
    const { top } = list.getBoundingClientRect()
    // A row with 40 px or less still showing below the upper edge is passed over. With the list's
    // top at 100, a row that ends at 130 is skipped and one that ends at 150 is taken.
    return [...list.querySelectorAll('[data-row]')].find(row => row.getBoundingClientRect().bottom > top + 40)!
  })
  // A row that has left the page gives NaN. The difference is then NaN too, which is not less than
  // 1, so a lost row fails the measurement.
  const place = () => read.evaluate(row => (row.isConnected ? row.getBoundingClientRect().top : Number.NaN))
  const before = await place()
  // This text shows that new figures have been drawn. The half second after it leaves time for the
  // other cards to grow before the second look.
  await page.getByText('Stenging varslet').first().waitFor()
  await page.waitForTimeout(500)
  return Math.abs((await place()) - before)
}

/**
 * Writes both channels with the same number of messages about the same customers, so that what
 * differs between the two scrolls is the kind of card.
 */
function fill({ core: { conversations, db, messages } }: Workspace, author: string): void {
  const channel = (title: string) =>
    conversations.create(author, { company: COMPANY, kind: 'channel', title, members: [] }).id
  const [alerts, others] = [channel('Varsler'), channel('Uten tall')]
  // One transaction around some 640 writes spares a commit for each of them.
  db.transaction(() => {
    for (let number = 0; number < CUSTOMERS; number += 1) {
      db.run(
        `INSERT INTO credit_customers (company, customer_no, name, credit_denied, outstanding, overdue, open_entry_count,
           max_days_overdue, credit_limit, is_active, ways) VALUES (?, ?, ?, ?, 2000, 1000, 2, 9, 5000, 1, '')`,
        COMPANY,
        String(20_000 + number),
        `Kunde ${number}`,
        number % 3 === 0,
      )
    }
    for (let number = 0; number < ALERTS; number += 1) {
      // Goes round the customers: alert 41 is about customer 1 again. Customers 0 to 19 get eight
      // alerts and the rest seven, so a page that read once per alert would go far beyond one read
      // per customer.
      const customer = number % CUSTOMERS
      // The number in brackets is the customer_no written above, from 20000 to 20039. If the two
      // ranges drift apart, the alerts name customers that have no row.
      messages.post(author, COMPANY, alerts, {
        body: `🔔 Forfalt\nKunde ${customer} (${20_000 + customer})\nRing dem.\n• 1 000 kr\nSelskap: ${COMPANY}`,
      })
      messages.post(author, COMPANY, others, { body: 'Forfalt', card: cardLikeAlert(customer) })
    }
  })
}

/** As much to draw as an alert, and nothing to ask for. */
const cardLikeAlert = (customer: number) => ({
  blocks: [
    { type: 'heading', eyebrow: 'Kredittvarsel', title: `Kunde ${customer}`, badge: 'Åpen', subtitle: 'Forfalt', meta: 'Kunde' },
    { type: 'facts', layout: 'row', items: ['Utestående', 'Forfalt', 'Dager', 'Grense'].map(label => ({ label, value: '1 000 kr' })) },
    ...['Endre kredittgrense', 'Varsle om stenging', 'Sperr kreditten', 'Se full historikk'].map(title => (
      { type: 'actions', items: [{ kind: 'prompt', title, text: title }] })),
  ],
})
