import { expect } from 'vitest'
import { people, signIn, systemBrowser, test } from './support/app.ts'
import { openConversation, press } from './support/page.ts'

test('a payment goes from its card in a chat to the bank and is signed there, also for another company', async ({ openApp }) => {
  const app = await openApp()
  const { page } = app
  await signIn(page, people()[0]!)
  await openConversation(page, 'Drift')
  await press(page, 'Kontroller betalingen')
  await page.getByRole('heading', { name: 'Dekkhuset' }).waitFor()
  await press(page, 'Godkjenn i banken')
  await page.getByText('Venter på signering').waitFor()
  await press(page, 'Åpne bankens signering')
  const bank = await systemBrowser(app)
  await press(bank, 'Signer')
  await bank.getByText('Betalingen er signert').waitFor()
  await press(page, 'Oppdater status')
  await page.getByText('Under gjennomføring').first().waitFor()

  await page.keyboard.press('Escape')
  await press(page, 'Selskap: Fjordfrakt Transport')
  await press(page.getByRole('dialog', { name: 'Vis banken til' }), /^Solbakken Bakeri/)
  await page.getByRole('region', { name: 'Bokført saldo · EUR' }).waitFor()
  await page.getByRole('tab', { name: 'Kontoer' }).click()
  await press(page, /^Driftskonto/)
  await page.getByText('Kontoeier').waitFor()
  await page.keyboard.press('Escape')
  expect(await page.getByRole('tab', { name: 'Kontoer' }).getAttribute('aria-selected')).toBe('true')

  // The payment's card doesn't go on showing what was true before.
  await page.getByRole('tab').first().click()
  await page.getByRole('region', { name: 'Betaling' }).getByText(/^(Under gjennomføring|Gjennomført)/).waitFor()
})
