/*
 * Follows one credit alert from finding its channel to the final decision, in a single test whose
 * steps depend on each other. What is decided on the card in the conversation has to show in the
 * region "Kredittsak" as well. Refusals by the server are staged one at a time, to see where the
 * person is told about them.
 */
import { expect } from 'vitest'
import { ENVIRONMENTS } from '../common/settings.ts'
import { fault, people, signIn, test } from './support/app.ts'
import { conversations, holdBack, write } from './support/page.ts'

test('an alert means the customer of its own conversation, and what is decided there shows everywhere', async ({ openApp }) => {
  const [ingrid] = people()
  const { page } = await openApp()
  await signIn(page, ingrid!)
  // Both companies have this channel, and a customer 10020. The bakery is the selected one.
  const channel = conversations(page).getByRole('button', { name: /^Kreditt.*Fjordfrakt/i })
  // The wheel acts on what lies under the pointer, so the pointer has to be over the list first.
  await conversations(page).getByRole('button').first().hover()
  // Steps 0, 10, 20 and so on jump to the top, and the nine between go down 500 each, 4500 in a
  // round. A row missed in one round can turn up in the next. After 200 steps the loop just ends,
  // and the click below fails.
  for (let step = 0; step < 200 && (await channel.count()) === 0; step += 1) {
    await page.mouse.wheel(0, step % 10 === 0 ? -100_000 : 500)
    await page.waitForTimeout(50)
  }
  await channel.click()

  const alert = page.getByRole('article').filter({ hasText: 'Langt over kredittgrensen' })
  await alert.getByRole('heading', { name: 'Sundet Bilverksted' }).waitFor()
  await alert.getByRole('button', { name: /^Endre kredittgrense/ }).click()
  // Typed now but saved only near the end: the value has to outlast the blocking, a change of tab
  // and two refusals.
  await alert.getByRole('textbox', { name: 'Ny kredittgrense i kroner' }).fill('250.000')
  await alert.getByRole('button', { name: 'Sperr kreditten' }).click()
  await alert.getByRole('button', { name: 'Gjentatt mislighold' }).click()
  // The first press asked for a reason; with one chosen, the same button carries the blocking out.
  await alert.getByRole('button', { name: 'Sperr kreditten' }).click()
  await alert.getByText('✓ Kreditten er sperret').waitFor()
  await alert.getByRole('button', { name: 'Åpne kreditten' }).waitFor()
  // Whoever has left the card is told by the customer's name, and whoever looks at it reads it there.
  const refuse = () => fault({ path: '/credit-limit', status: 403, body: { detail: 'Grensen er låst.' }, times: 1 })
  const told = page.getByText('Sundet Bilverksted, ny kredittgrense: Grensen er låst.')
  // Each call refuses one request only. It is called again before the second attempt, and the
  // third goes through.
  await refuse()
  // Holds the request until the calendar is open, so that the refusal arrives when the card is no
  // longer in view.
  const request = await holdBack(page, /\/credit-limit/)
  await alert.getByRole('button', { name: 'Lagre ny grense' }).click()
  await page.getByRole('tab', { name: 'Kalender' }).click()
  await request.letGo()
  await told.click()
  await page.getByRole('tab').first().click()
  await refuse()
  await alert.getByRole('button', { name: 'Lagre ny grense' }).click()
  await alert.getByText('Grensen er låst.').waitFor()
  expect(await told.count()).toBe(0)
  // What else was begun is still there.
  await alert.getByRole('button', { name: 'Lagre ny grense' }).click()
  await alert.getByRole('button', { name: /^Endre kredittgrense · 250.000 kr$/ }).waitFor()

  const credit = page.getByRole('region', { name: 'Kredittsak' })
  await credit.getByText(/^Sperret · Svea/).waitFor()
  await credit.getByRole('button', { name: 'Avvis anbefalingen' }).click()
  await credit.getByRole('button', { name: 'Avvis anbefalingen' }).click()
  await credit.getByText('Avvist — kreditten står åpen · ingrid.aune').waitFor()
  expect(await credit.getByRole('button', { name: 'Utsett saken' }).count()).toBe(0)

  // A payment whose link names no company is that of the conversation's, too.
  await write(page, `${ENVIRONMENTS.stage}/s/zelto-pay?payment=dekk`)
  await page.getByRole('region', { name: /^Betaling/ }).getByRole('heading', { name: 'Dekkhuset' }).waitFor()
})
