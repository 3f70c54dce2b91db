/** What is drawn in "Arbeid" while nothing new comes, and while somebody answers a customer. */
import type { Page } from 'playwright-core'
import { addEntry } from '../workspace-server/areas/workQueues/pickupNotices.ts'
import { createWorkspace, type Workspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'

/**
 * Opens a ticket with a thousand entries and then a view with running countdowns, and counts by
 * component what the page draws while somebody types and while a minute passes. The rows are
 * written to the database before the page opens, and each count begins from nothing. The half
 * second before each lets the drawing of the view itself finish, which would otherwise be counted.
 */
const ENTRIES = 1000
const WATCHED_MS = 60_000
const COMPANY = 'fjordfrakt'

export default async function measureWorkQueues(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'small' })
  const marte = workspace.people.find(({ name }) => name.startsWith('Marte'))!.email
  const countdowns = fill(workspace)
  const page = await openPage(workspace, marte)
  try {
    await page.getByRole('tab', { name: /^Arbeid/ }).click()
    await page.getByRole('tab', { name: 'HubSpot-tickets' }).click()
    await page.getByRole('button', { name: /^Kake knust/ }).click()
    // The last entry written, so the wait ends only when the list has reached its end.
    await page.getByText(`Linje ${ENTRIES}`).waitFor()
    await page.waitForTimeout(500)
    const answer = page.getByRole('region', { name: /^Kake knust/ }).getByRole('textbox')
    // The text goes in key by key. If each of its 21 characters redrew the list, the count would
    // be 21,000.
    const typed = await drawnDuring(page, () => answer.pressSequentially('En ny kake er på vei!'))

    await page.keyboard.press('Escape')
    await page.getByRole('tab', { name: 'AI-vakt' }).click()
    await page.getByRole('button', { name: /^Selskap/ }).click()
    await page.getByRole('dialog').getByText('Fjordfrakt Transport').click()
    await page.getByText('sekunder til').first().waitFor()
    await page.waitForTimeout(500)
    // Countdowns are meant to run, so they are taken out and all the rest must come to 0. 600
    // draws among 10 of them are reported as 60 times each.
    const { Countdown = 0, ...others } = await drawnDuring(page, () => page.waitForTimeout(WATCHED_MS))
    return [
      {
        what: `entries drawn for a line typed under a ticket of ${ENTRIES}`,
        value: String(typed.TicketEntry ?? 0),
        aim: '0',
        reached: !typed.TicketEntry,
      },
      {
        what: 'drawn in a minute of "AI-vakt" with the same answers, beside the running countdowns',
        value: `${sum(others)}, and ${(Countdown / countdowns).toFixed(0)} times each of ${countdowns} countdowns`,
        aim: '0',
        reached: sum(others) === 0 && Countdown > 0,
      },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

/** Answers how many answers wait to be sent. */
function fill({ core: { clock, db } }: Workspace): number {
  const waiting = 10
  // The clock counts milliseconds, while the times to send are written in seconds.
  const now = Math.floor(clock.now() / 1000)
  db.transaction(() => {
    for (let line = 1; line <= ENTRIES; line += 1) {
      const event = { id: `l${line}`, kind: 'message', direction: 'incoming', at: clock.iso(), body: `Linje ${line}` }
      db.run('INSERT INTO ticket_events (ticket_id, event) VALUES (?, ?)', '70001', JSON.stringify(event))
    }
    // Without entries from the sample, the number of waiting answers is exactly the one returned.
    db.run('DELETE FROM ai_entries')
    for (let number = 0; number < 50; number += 1) {
      // The first 10 of 50 wait for another hour, far longer than the watched minute, so none
      // falls due during the count. The other 40 were due an hour ago and count as sent.
      const isWaiting = number < waiting
      const state = isWaiting ? 'pending' : 'sent'
      addEntry(db, COMPANY, 'ups_pickup_notice', { ticket_id: String(number), state, send_after: now + (isWaiting ? 3600 : -3600) })
    }
    for (let number = 0; number < 100; number += 1) {
      db.run(
        `INSERT INTO ai_assessments (id, company, state, created_at, category, case_id) VALUES (?, ?, 'manual', ?, 'Faktura', ?)`,
        `b${number}`,
        COMPANY,
        clock.iso(),
        `b${number}`,
      )
    }
  })
  return waiting
}

async function drawnDuring(page: Page, act: () => Promise<void>): Promise<Record<string, number>> {
  await page.evaluate(() => {
    // A new object for each call, so nothing of the previous action is left in it. The probe and
    // the window hold the same one, which is how the counts are read afterwards.
    const counted: Record<string, number> = {}
    Object.assign(window, { counted })
    window.__zeltoRenderProbe = name => (counted[name] = (counted[name] ?? 0) + 1)
  })
  await act()
  return page.evaluate(() => (window as unknown as { counted: Record<string, number> }).counted)
}

const sum = (counts: Record<string, number>) => Object.values(counts).reduce((total, count) => total + count, 0)
