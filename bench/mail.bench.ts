/** What a full mailbox costs: to open, to scroll through, to read newsletters in, and to write beside. */
import type { Page } from 'playwright-core'
import { createMailboxes } from '../workspace-server/areas/mail/mailboxes.ts'
import { createWorkspace, type Workspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'
import { emptyPage, overlongFrames } from './scrolling.ts'

/**
 * Also tells loadAll when to stop: 3000 rows of 88 pixels make a list 264,000 pixels high.
 */
const THREADS = 3000
const LETTERS = 30

/**
 * The order of the steps counts. framesUntilRows comes first, as it puts the counter of parsed
 * mails into the page, and the newsletters are read before the long mail is opened, so that only
 * they can be in that number. The page must not be loaded anew in between, or the counter is gone.
 */
export default async function measureMail(): Promise<Measurement[]> {
  const workspace = createWorkspace({ seed: 'small' })
  const me = workspace.people[0]!.email
  fill(workspace, me)
  const page = await openPage(workspace, me)
  const open = (subject: string) => page.getByRole('button', { name: new RegExp(`\\. ${subject}`) }).first().click()
  try {
    const frames = await framesUntilRows(page, workspace)
    await open('Nyhetsbrev')
    await page.locator('iframe').waitFor()
    // Leaves time for further letters of the thread to be parsed, so that they would show in the
    // count.
    await page.waitForTimeout(500)
    const cleaned = await page.evaluate(() => (window as unknown as { parsed: number }).parsed)

    await open('Lang')
    await page.getByRole('button', { name: 'Svar', exact: true }).last().click()
    const body = page.getByRole('textbox', { name: 'Innhold' })
    const { drawn, script } = await costOfKeys(page, () => body.pressSequentially('Takk for et langt brev. Vi sees!'))
    await body.fill('')
    await page.keyboard.press('Escape')

    const screens = await loadAll(page)
    // Far more than the 264,000 pixels of the list, so the scrolling that is measured next begins
    // at the top, with all threads loaded.
    await page.mouse.wheel(0, -1e7)
    await page.waitForTimeout(500)
    const late = await overlongFrames(page)
    // The same two measurements on a page without the app tell what the machine itself costs. The
    // results are judged by their distance from these, not by fixed numbers.
    const floor = await emptyPage(page)
    const empty = await overlongFrames(floor)
    await floor.setContent('<textarea></textarea>')
    const plain = await costOfKeys(floor, () => floor.locator('textarea').pressSequentially('Takk for et langt brev. Vi sees!'))
    return [
      { what: 'frames until an inbox that was open before shows, without an answer', value: String(frames), aim: 'at most 2', reached: frames <= 2 },
      {
        what: `frames in a thousand that the page makes late, scrolling through ${THREADS} threads`,
        value: `${late.toFixed(0)}, on an empty page ${empty.toFixed(0)}`,
        aim: 'at most 10 more than on the empty page',
        reached: late <= empty + 10,
      },
      { what: 'screens full of rows in the page at any time', value: screens.toFixed(1), aim: 'at most 3', reached: screens <= 3 },
      {
        what: 'script for a key above a quoted mail of 1 MB, beside a bare text area',
        value: `${script.toFixed(2)} ms, ${plain.script.toFixed(2)} ms`,
        aim: 'at most 2 ms more',
        reached: script <= plain.script + 2,
      },
      { what: 'threads and messages drawn for these keys', value: String(drawn), aim: '0', reached: drawn === 0 },
      { what: `newsletters cleaned of ${LETTERS} in a thread`, value: String(cleaned), aim: '1', reached: cleaned === 1 },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

/**
 * Sak 1 is the newest of the many threads, and each further one lies 1e6 earlier. The long mail at
 * now + 1 and the newsletters from now + 101 to now + 130 are newer than all of them, so they can
 * be opened without scrolling.
 */
function fill({ core }: Workspace, me: string): void {
  const mailboxes = createMailboxes(core)
  const mailbox = mailboxes.of(me)[0]!
  const now = core.clock.now()
  const from = { name: 'Bakerbladet', email: 'post@bakerbladet.example' }
  core.db.transaction(() => {
    for (let count = 1; count <= THREADS; count += 1) {
      mailboxes.store(mailbox, 'inbound', { from, to: [me], subject: `Sak ${count}`, text: 'Hei!', at: now - count * 1e6 }, 0, true)
    }
    // 15 characters times 70,000 make 1,050,000, the quoted mail of 1 MB in the results.
    mailboxes.store(mailbox, 'inbound', { from, to: [me], subject: 'Lang', text: 'Ord og linjer \n'.repeat(70_000), at: now + 1 }, 0, true)
    let thread = 0
    // 2000 paragraphs of 48 characters make 96,000, well above the 50,000 from which
    // framesUntilRows counts a parsed mail. Shorten this and the count stays at zero.
    const html = `<style>p { color: #333 }</style>${'<p style="margin: 4px">Surdeig, mel og vann.</p>'.repeat(2000)}`
    for (let count = 1; count <= LETTERS; count += 1) {
      const letter = { from, to: [me], subject: 'Nyhetsbrev', text: 'Surdeig', html, at: now + 100 + count }
      // The first letter goes in with thread 0, like the single mails above, and every later one
      // with the number that came back, which keeps all 30 in one thread.
      thread = mailboxes.store(mailbox, 'inbound', letter, thread, true)
    }
  })
}

/** Opens the mail once, so that the page knows it, and then anew while the server says nothing. */
async function framesUntilRows(page: Page, { faults }: Workspace): Promise<number> {
  await page.getByRole('tab', { name: /^Arbeid/ }).click()
  await page.locator('[data-mail-row]').first().waitFor()
  await page.getByRole('tab').first().click()
  await page.waitForTimeout(500)
  // Holds the inbox back for far longer than the two frames of the aim, so rows that show in time
  // can only come from what the page kept from its first visit.
  faults.add({ path: '/api/inbox', delay: 1000, times: 2 })
  // Clicking and counting both happen inside the page. From outside, each step would cost a round
  // trip, and frames would pass uncounted.
  return page.evaluate(async () => {
    // Counts the long mails that are parsed from now on.
    const noted = Object.assign(window, { parsed: 0 })
    const parse = DOMParser.prototype.parseFromString
    DOMParser.prototype.parseFromString = function (text, type) {
      if (String(text).length > 50_000) noted.parsed += 1
      return parse.call(this, text, type)
    }
    const tab = [...document.querySelectorAll<HTMLElement>('[role=tab]')].find(one => one.ariaLabel?.startsWith('Arbeid'))!
    tab.click()
    let frames = 0
    // Looks before it waits, so rows that stand there right after the click count as 0 frames.
    while (!document.querySelector('[data-mail-row]')) {
      await new Promise(requestAnimationFrame)
      frames += 1
    }
    return frames
  })
}

/**
 * Sets the counter of drawn parts back to zero, types, and answers the script time for one key.
 * Works on the bare page too, where nothing calls the probe.
 */
async function costOfKeys(page: Page, type: () => Promise<void>): Promise<{ drawn: number; script: number }> {
  await page.evaluate(() => {
    const counted = Object.assign(window, { drawn: 0 })
    window.__zeltoRenderProbe = () => (counted.drawn += 1)
  })
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable')
  // The engine reports a running total in seconds, hence the factor of 1000 and the difference of
  // two readings.
  const scriptTime = async () =>
    (await devtools.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
  const before = await scriptTime()
  await type()
  // The sentence that both callers type has 32 characters: 96 ms of script would be 3 ms for a
  // key. Another text needs another divisor.
  const script = ((await scriptTime()) - before) / 32
  return { script, drawn: await page.evaluate(() => (window as unknown as { drawn: number }).drawn) }
}

/** Scrolls until all threads are here. Answers how many screens full of rows stood in the page at most. */
async function loadAll(page: Page): Promise<number> {
  const list = page.getByRole('region', { name: 'E-poster' }).getByRole('list')
  let most = 0
  // The wheel turns whatever lies under the pointer, so it has to stand over the list first.
  await page.mouse.move(480, 500)
  for (;;) {
    await page.mouse.wheel(0, 100_000)
    await page.waitForTimeout(30)
    const { height, rows } = await list.evaluate(element => ({
      height: element.clientHeight,
      rows: element.querySelectorAll('[role=listitem]').length,
    }))
    // Rows of 88 pixels on a screen of 600: 20 rows make 2.93 screens and reach the aim of 3, 21
    // make 3.08 and miss it.
    most = Math.max(most, (rows * 88) / 600)
    // The list takes the height of all its threads even though few rows are in the page, so its
    // height tells that everything has been loaded, and the number of rows would not.
    if (height >= THREADS * 88) return most
  }
}
