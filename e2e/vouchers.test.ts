/*
 * Takes one invoice from the document inbox to the books: it is found, downloaded and marked as
 * gone through, and then approved as a voucher in another section. The order matters, for the
 * second half looks for the same supplier and amount among the vouchers.
 */
import { readdirSync } from 'node:fs'
import { expect } from 'vitest'
import { downloadsOf, people, signIn, test } from './support/app.ts'
import { press } from './support/page.ts'

test('an invoice is gone through and then approved for the books, by keyboard', async ({ openApp }) => {
  const app = await openApp()
  const { page } = app
  await signIn(page, people()[0]!)
  await page.getByRole('tab', { name: 'Dokumenter' }).click()
  const search = page.getByRole('textbox', { name: 'Søk i dokumentinnboksen' })
  await search.fill('faktura 4417')
  await search.press('Enter')
  // The amount may be grouped with a no-break space, which \s matches too. The name is open at its
  // end, as the row may tell more.
  await page.getByRole('button', { name: /^Mølla på Toten, 14\s375,00 NOK/ }).press('Enter')
  await page.locator('iframe[aria-label="Faktura 4417"]').waitFor()
  await press(page, 'Last ned')
  await page.getByText('faktura-4417.pdf er lastet ned.').waitFor()
  expect(readdirSync(downloadsOf(app))).toEqual(['faktura-4417.pdf'])
  await page.getByRole('button', { name: 'Marker som gjennomgått' }).press('Enter')
  await page.getByRole('button', { name: 'Ja, registrer' }).press('Enter')
  await page.getByText('Gjennomgangen er registrert med deg som ansvarlig.').waitFor()
  await page.keyboard.press('Escape')
  // The search still stands, so the empty list shows that the document has left the inbox.
  await page.getByText('Ingen dokumenter passer søket.').waitFor()

  await page.getByRole('tab', { name: 'Bilag' }).click()
  await page.getByRole('button', { name: /^Mølla på Toten, 14\s375,00 NOK/ }).press('Enter')
  await page.getByRole('heading', { name: 'Mølla på Toten' }).waitFor()
  await page.getByRole('button', { name: 'Godkjenn og bokfør' }).press('Enter')
  // Somebody who goes on meanwhile is told all the same.
  await press(page, /^Ovnservice Vest/)
  // Another voucher is open by now, so the notice has to name the one it is about. It gets up to a
  // minute to come.
  await page.getByText(/^Bilag \d+, Mølla på Toten: Godkjent og sendt til Visma/).waitFor({ timeout: 60_000 })
  await press(page, /^Bokført i dag/)
  await page.getByRole('button', { name: /^Mølla på Toten, 14.*Bokført$/ }).waitFor()
})
