import { expect } from 'vitest'
import { embeddedPage, fault, people, signIn, systemBrowser, test } from './support/app.ts'
import { composer, message, openConversation, press } from './support/page.ts'

test('the screen is recorded into the conversation where somebody asked for it', async ({ openApp }) => {
  const { page } = await openApp()
  await signIn(page, people()[0]!)
  await openConversation(page, 'Jonas Berg')
  await press(page, 'Legg ved')
  const opened = page.context().waitForEvent('page')
  await page.getByRole('menuitem', { name: 'Skjermopptak' }).click()
  const picker = await opened
  await picker.locator('.card').click()
  await press(picker, 'Del')

  const bar = page.getByRole('toolbar', { name: 'Skjermopptak pågår' })
  const time = bar.getByText(/^\d+:\d\d$/)
  const began = await time.innerText()
  await expect.poll(() => time.innerText()).not.toBe(began)
  await openConversation(page, 'Marte Lien')
  await press(bar, 'Stopp opptaket')
  await bar.waitFor({ state: 'detached' })
  await openConversation(page, 'Jonas Berg')
  await page.getByText(/^skjermopptak-/).waitFor()
  await composer(page).fill('Slik gjør du')
  await composer(page).press('Enter')
  await message(page, 'Slik gjør du').locator('video').waitFor()
})

test('the partner’s portal opens in the window after one login, and hears but never sees', async ({ openApp }) => {
  const app = await openApp({ testPicture: true })
  const { page } = app
  // With it comes the company that a new account opens, which must not end a login that has begun.
  await fault({ path: '/conversations', method: 'GET', delay: 4000 })
  await signIn(page, people()[0]!)
  await page.getByRole('tab', { name: 'Marivent', exact: true }).click()
  await press(page, 'Logg inn i Marivent')
  await (await systemBrowser(app)).getByRole('link', { name: 'Åpne Zelto Chat' }).click()

  const portal = await embeddedPage(app, '/chat')
  const field = portal.getByRole('textbox', { name: 'Skriv til Marivent' })
  await field.waitFor()
  // The status goes once the portal's page covers it.
  await page.getByRole('heading', { name: 'Kobler til Marivent …' }).waitFor({ state: 'detached' })
  const place = (await field.boundingBox())!
  const view = (await page.getByRole('textbox', { name: 'Innebygd side' }).locator('..').boundingBox())!
  await page.mouse.click(view.x + place.x + 30, view.y + place.y + place.height / 2)
  await page.keyboard.type('Når kommer melet?')
  await page.keyboard.press('Enter')
  await portal.getByText('Når kommer melet?', { exact: true }).waitFor()
  // It covers nothing of the page around it, and holds nobody who has no mouse.
  const nuvra = (await page.getByRole('button', { name: 'Åpne Nuvra' }).boundingBox())!
  expect(view.x + view.width).toBeLessThanOrEqual(nuvra.x)
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Marivent')

  const uses = (kind: 'audio' | 'video') =>
    portal.evaluate(
      wanted => navigator.mediaDevices.getUserMedia({ [wanted]: true }).then(() => true, error => (error as Error).name),
      kind,
    )
  expect([await uses('audio'), await uses('video')]).toEqual([true, 'NotAllowedError'])
  await press(page, 'Meny')
  await page.getByRole('textbox', { name: 'Innebygd side' }).waitFor({ state: 'hidden' })
  await page.keyboard.press('Escape')

  await portal.getByRole('button', { name: 'Logg ut' }).click()
  await page.getByRole('button', { name: 'Logg inn i Marivent' }).waitFor()
  expect(app.log()).not.toMatch(/utfordring|marivent-auth/)
})
