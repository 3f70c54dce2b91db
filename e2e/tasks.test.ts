/*
 * Turns a card in a conversation into a task, opens that task in a separate browser, and then sets
 * up an agent from a message and deletes it again. The half-written text in the composer runs
 * through the first part: it has to outlast the dialog, take the task's link below it, and come
 * back unchanged after one undo.
 */
import { expect } from 'vitest'
import { people, signIn, systemBrowser, test } from './support/app.ts'
import { composer, message, openConversation, press } from './support/page.ts'

test('a message becomes a task that others can open, and an agent follows what another one is about', async ({ openApp }) => {
  const app = await openApp()
  const { page } = app
  const ingrid = people()[0]!
  await signIn(page, ingrid)
  await openConversation(page, 'Fakturaer')
  await composer(page).fill('Ordre 440 112 908 er forsinket')
  await composer(page).press('Enter')
  const order = message(page, 'Ordre 440 112 908').last()
  await order.waitFor()
  await composer(page).fill('Halvskrevet')

  // A card's button makes a task with what the card knows.
  await press(page, 'Lag oppfølging')
  const dialog = page.getByRole('dialog', { name: 'Opprett oppgave' })
  await press(dialog, 'Hanne Dahl')
  const due = dialog.getByLabel('Frist')
  // Somebody typed 010327.
  await due.fill('0027-03-01')
  await due.press('Enter')
  // The field takes year 27 as a whole date, so the refusal has to come from the dialog, which
  // leaves the value there to be corrected.
  await dialog.getByText('Skriv en gyldig dato').waitFor()
  expect(await due.inputValue()).toBe('0027-03-01')
  // 2028 is divisible by four, so it has a 29 February.
  await due.fill('2028-02-29')
  await press(dialog, 'Opprett oppgave')
  const created = page.getByRole('dialog', { name: 'Oppgaven er opprettet' })
  await created.getByRole('link', { name: 'Se oppgave' }).click()
  // The app's sign-in doesn't carry over to this browser, so the link asks for one before it shows
  // the task.
  const browser = await systemBrowser(app)
  await browser.getByLabel('E-post').fill(ingrid.email)
  await browser.getByLabel('Passord').fill(ingrid.password)
  await browser.getByRole('button', { name: 'Logg inn' }).click()
  await browser.getByRole('heading', { name: 'Følg opp Kafé Måken' }).waitFor()
  await browser.getByText('Ansvarlig: Hanne Dahl').waitFor()

  await press(created, 'Legg lenke i meldingsfeltet')
  await expect.poll(() => composer(page).inputValue()).toMatch(/^Halvskrevet\nFølg opp Kafé Måken .*\nhttps:.*\/tasks\?/)
  await page.keyboard.press('Control+z')
  await expect.poll(() => composer(page).inputValue()).toBe('Halvskrevet')

  await order.click({ button: 'right' })
  await page.getByRole('menuitem').filter({ hasText: 'Følg med på dette' }).click()
  const name = page.getByLabel('Navn på agenten')
  // The number loses its spaces on the way: 440 112 908 in the message becomes 440112908 in the
  // name, by which the agent is found further down.
  await expect.poll(() => name.inputValue()).toBe('Følg med på 440112908')
  await name.press('Enter')
  await name.waitFor({ state: 'detached' })

  await press(page, 'Ny melding')
  await press(page, /^Ny agent/)
  const agent = page.getByRole('dialog').getByRole('listitem').filter({ hasText: 'Følg med på 440112908' })
  await agent.getByRole('button', { name: 'Sjekk nå' }).click()
  await page.getByText('Følg med på 440112908 fant ingenting å melde.').waitFor()
  await agent.getByRole('button', { name: 'Slett' }).click()
  await press(page, 'Slett agenten')
  await agent.waitFor({ state: 'detached' })
})
