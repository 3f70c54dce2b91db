import { expect } from 'vitest'
import { people, signIn, systemBrowser, test } from './support/app.ts'
import { press } from './support/page.ts'

test('somebody reads cases, answers a customer once, and stops an answer of the machine', async ({ openApp }) => {
  const app = await openApp()
  const { page } = app
  await signIn(page, people().find(person => person.name.startsWith('Marte'))!)
  await page.getByRole('tab', { name: /^Arbeid/ }).click()
  await page.getByRole('tab', { name: 'Fellespostkasser' }).click()
  await page.getByRole('button', { name: /^Bløtkake/ }).first().waitFor()
  const search = page.getByRole('textbox', { name: 'Søk i valgt kanal' })
  await search.fill('skolebrødet gunnar')
  await search.press('Enter')
  await page.getByRole('button', { name: /^Bløtkake/ }).first().waitFor({ state: 'detached' })
  const found = page.getByRole('button', { name: /^Er skolebrødet uten nøtter/ }).first()
  await found.press('Enter')
  await page.getByRole('region', { name: 'Historikk' }).getByText('tåler ikke nøtter').waitFor()
  await press(page, 'Behandle og svar i kundeservice ↗')
  const browser = await systemBrowser(app)
  await expect.poll(() => browser.url()).toMatch(/client=solbakken&scope=company%3Asolbakken&queue=channel_email&ticket=sak-/)
  await page.keyboard.press('Escape')

  // The answer arrives, HubSpot doesn't say so, and the person has gone on meanwhile.
  await page.getByRole('tab', { name: 'HubSpot-tickets' }).click()
  const ticket = page.getByRole('button', { name: /^Kake knust i posten/ })
  await ticket.click()
  const answer = page.getByPlaceholder('Svar kunden …')
  await answer.fill('En ny kake er på vei. #usikkert')
  await answer.press('Enter')
  await page.getByText('Svaret venter i sendekøen …').waitFor()
  await page.keyboard.press('Escape')
  await ticket.click()
  await page.getByText('Utfallet av sendingen er usikkert.').waitFor()
  await answer.press('Enter')
  await page.getByText('Svaret er sendt til kunden.').waitFor()
  const sent = page.getByRole('group', { name: /^Marte Lien/ }).getByText('En ny kake er på vei.')
  await sent.waitFor()
  expect(await sent.count()).toBe(1)

  // What comes back is written on at its end.
  await answer.fill('Den kommer i dag #feil')
  await answer.press('Enter')
  await page.getByText('HubSpot tok ikke imot teksten.').waitFor()
  await page.keyboard.type(', tror jeg')
  expect(await answer.inputValue()).toBe('Den kommer i dag #feil, tror jeg')
  await page.keyboard.press('Escape')

  await page.getByRole('tab', { name: 'AI-vakt' }).click()
  await page.getByRole('button', { name: 'Selskap: Solbakken Bakeri' }).click()
  await page.getByRole('dialog').getByText('Fjordfrakt Transport').click()
  await press(page, 'Stopp svar i sak 48232')
  await page.getByText('Sak 48232 · Stoppet').waitFor()
})
