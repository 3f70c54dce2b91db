import { expect } from 'vitest'
import { people, signIn, test } from './support/app.ts'
import { openConversation, press } from './support/page.ts'

test('a payment goes from its card in a chat to the bank, also for another company', async ({ openApp }) => {
  const { page } = await openApp()
  await signIn(page, people()[0]!)
  await openConversation(page, 'Drift')
  await press(page, 'Kontroller betalingen')
  await page.getByRole('heading', { name: 'Dekkhuset' }).waitFor()
  await press(page, 'Godkjenn i banken')
  await page.getByText('Venter på signering').waitFor()
  await page.getByRole('button', { name: 'Åpne bankens signering' }).waitFor()

  await page.keyboard.press('Escape')
  await press(page, 'Selskap: Fjordfrakt Transport')
  await press(page.getByRole('dialog', { name: 'Vis banken til' }), /^Solbakken Bakeri/)
  await page.getByRole('region', { name: 'Bokført saldo · EUR' }).waitFor()
  await page.getByRole('tab', { name: 'Kontoer' }).click()
  await press(page, /^Driftskonto/)
  await page.getByText('Kontoeier').waitFor()
  await page.keyboard.press('Escape')
  expect(await page.getByRole('tab', { name: 'Kontoer' }).getAttribute('aria-selected')).toBe('true')
})
