/** What a full calendar costs: a step to a week that was seen before, and a month of two thousand events. */
import type { Page } from 'playwright-core'
import { calendarAddDays, calendarWeekStart } from '../common/calendarDays.ts'
import { newEvent, writeEvent } from '../workspace-server/areas/calendar/events.ts'
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'
import { openPage } from './page.ts'

const EVENTS = 2000
const FRAME_LIMIT_MS = 50

export default async function measureCalendar(): Promise<Measurement[]> {
  const workspace = createWorkspace()
  // The week comes from the clock of the workspace, not from that of the machine.
  const monday = calendarWeekStart(workspace.core.clock.iso().slice(0, 10))
  for (let index = 0; index < EVENTS; index += 1) {
    // The events cover 30 days from Monday, 66 or 67 on each. Event 47 falls on day 17 at 10:00,
    // since 47 % 30 is 17 and 47 % 9 is 2. As 3 divides both 30 and 9, a day uses only three of
    // the nine hours, day 17 for example 10, 13 and 16, so over twenty events share each of these
    // slots.
    const day = calendarAddDays(monday, index % 30)
    const hour = String(8 + (index % 9)).padStart(2, '0')
    const [start, end] = [`${day}T${hour}:00:00`, `${day}T${hour}:45:00`]
    writeEvent(workspace.core.db, { ...newEvent('solbakken'), summary: `Avtale ${index}`, start, end })
  }
  const page = await openPage(workspace, workspace.people[1]!.email)
  try {
    await page.setViewportSize({ width: 1400, height: 860 })
    await page.getByRole('tab', { name: 'Kalender' }).click()
    const events = page.getByRole('button', { name: /^Avtale/ }).first()
    await events.waitFor()
    // Stepping forward and waiting for the events leaves the first week as one that was seen
    // before, which the measured step back needs.
    await press(page, 'Neste')
    await events.waitFor()
    // The answer takes longer than anything that is measured here.
    workspace.faults.add({ path: '/api/zelto-calendar/events', delay: 1000 })
    // At 60 frames a second the 30 looks take half a second, so the answer, held back for a whole
    // one, can't be what brings the week.
    const week = await framesUntil(page, 'Forrige', '[aria-label^="Avtale"]')
    workspace.faults.clear()

    // The month is opened once before it is measured, and the page is back on a drawn week when
    // the measured press comes.
    await press(page, 'Måned')
    const days = page.getByRole('group', { name: 'Dager' })
    await days.waitFor()
    await press(page, 'Uke')
    await events.waitFor()
    const month = await framesUntil(page, 'Måned', '[aria-label="Dager"]')
    return [
      {
        what: 'frames until a week that was seen before is there, while its request is under way',
        value: String(week.count),
        aim: 'at most 2',
        reached: week.count <= 2,
      },
      {
        what: `slowest frame while a month with ${EVENTS} events opens`,
        value: `${Math.round(month.slowest)} ms`,
        aim: `at most ${FRAME_LIMIT_MS} ms`,
        reached: month.slowest <= FRAME_LIMIT_MS,
      },
    ]
  } finally {
    await page.context().browser()?.close()
    workspace.close()
  }
}

/**
 * Without exact, a name also matches as part of a longer one and in other letter case, so "Uke"
 * could find more than one button.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

/** Presses a button inside the page, so that the way there doesn't count, and looks at each frame after it. */
function framesUntil(page: Page, button: string, selector: string): Promise<{ count: number; slowest: number }> {
  return page.evaluate(async ({ button, selector }) => {
    const frame = () => new Promise<number>(done => requestAnimationFrame(done))
    const title = () => document.querySelector('h1')?.textContent
    const control = [...document.querySelectorAll('button')].find(
      one => one.getAttribute('aria-label') === button || one.textContent === button,
    )!
    // The week on the screen may already match the selector, so a look only counts once the
    // heading has changed as well.
    const before = title()
    // A frame before the press gives the first difference something to start from.
    let last = await frame()
    let [count, slowest] = [0, 0]
    control.click()
    // The looks go on after the first hit, because slowest has to include the frames that follow
    // it. Frames 17, 17 and 70 ms apart give 70.
    for (let looks = 1; looks <= 30; looks += 1) {
      const now = await frame()
      slowest = Math.max(slowest, now - last)
      last = now
      if (count === 0 && title() !== before && document.querySelector(selector)) count = looks
    }
    // A view that never came within the 30 looks counts as Infinity, which misses the aim, where 0
    // would reach it.
    return { count: count || Infinity, slowest }
  }, { button, selector })
}
