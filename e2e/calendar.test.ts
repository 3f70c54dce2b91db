import { expect } from 'vitest'
import { fault, people, signIn, test } from './support/app.ts'
import { press } from './support/page.ts'

test('somebody sees the week, answers an invitation and walks through a month by keys', async ({ openApp }) => {
  const { page } = await openApp()
  await signIn(page, people()[0]!)
  await page.getByRole('tab', { name: 'Kalender' }).click()
  const event = (name: RegExp) => page.getByRole('button', { name }).first()
  await event(/^Mandagsmøte, 10:00–11:00/).waitFor()
  // At the same hour as the meeting, and still to be pressed.
  await event(/^Besøk fra Kafé Måken/).click()
  await page.getByRole('heading', { name: 'Besøk fra Kafé Måken' }).waitFor()

  await event(/^Bakermesse: planlegging/).click()
  const mend = await fault({ path: '/api/zelto-calendar/events', method: 'GET', status: 500 })
  // In a low window it can be scrolled out from under Nuvra's button.
  await page.setViewportSize({ width: 1000, height: 640 })
  await press(page, 'Nei')
  await page.getByText('Du er notert som «kommer ikke».').waitFor()
  // It comes back by itself once the server does.
  await press(page, /^Kunne ikke hente kalenderen/)
  await mend()
  await press(page, /^Notert som «kommer ikke»/)
  await page.keyboard.press('Escape')
  await page.getByText('Du er notert som «kommer ikke».').waitFor({ state: 'detached' })

  await press(page, 'Måned')
  const days = page.getByRole('group', { name: 'Dager' })
  await days.locator('[tabindex="0"]').focus()
  const start = await page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('ArrowRight')
  expect(await page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe(start)
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: start!.split(',')[0]!, exact: true }).waitFor()
})
