import { expect } from 'vitest'
import type { Page } from 'playwright-core'
import { fault, people, signIn, test } from './support/app.ts'
import { clickTwice, composer, message, openConversation, press, write } from './support/page.ts'

const section = (page: Page) => page.getByRole('tab', { name: 'Nuvra' })
const answer = (page: Page) => page.getByRole('article', { name: 'Nuvra' }).last()

test('Nuvra answers while she is read, and what she proposes waits for a press', async ({ openApp }) => {
  const [ingrid] = people()
  const app = await openApp()
  let { page } = app
  await signIn(page, ingrid!)
  await section(page).click()
  // Right after the first sign-in, the app still looks for the company to begin in.
  await page.getByRole('button', { name: 'Selskap: Solbakken Bakeri' }).waitFor()

  // Nothing is sent before the person sends it.
  await press(page, 'Hjelp meg å følge opp en ordre')
  await expect.poll(() => composer(page).inputValue()).toBe('Hjelp meg å følge opp en ordre')
  expect(await page.getByRole('article').count()).toBe(0)
  await page.keyboard.press('Enter')
  await press(answer(page), 'Bruk')
  await press(answer(page), 'Avbryt')
  // A double click is no answer.
  const yes = answer(page).getByRole('button', { name: 'Ja, bruk endringen' })
  await clickTwice(answer(page).getByRole('button', { name: 'Bruk' }), yes)
  await yes.click()
  await answer(page).getByText('Endring · utført').waitFor()

  await write(page, 'Gi meg et langt svar')
  await answer(page).getByText('brød 0003').waitFor()
  await press(page, 'Stopp')
  await answer(page).getByText('stoppet').waitFor()
  await write(page, 'Minn om en ubetalt faktura')
  await press(answer(page), 'Kjør')
  await answer(page).getByText('Utført (200).').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('list', { name: 'Samtaler med Nuvra' }).waitFor()

  // The same is there after a restart.
  const { profile } = app
  await app.close()
  ;({ page } = await openApp({ profile }))
  await section(page).click()
  const endFault = await fault({ path: '/backend/api/assistant/conversations/', delay: 1000, times: 1 })
  await press(page, /^Hjelp meg å følge opp en ordre \d/)
  await page.getByText('Utført (200).').waitFor()
  await endFault()
  await page.getByText('stoppet').waitFor()

  // A message of another company is taken along.
  await page.getByRole('tab', { name: 'Alle meldinger' }).click()
  await openConversation(page, 'Ruter i dag')
  await message(page, 'To av pallene til bakeriet').click({ button: 'right' })
  await press(page, 'Ta med til Nuvra')
  await expect.poll(() => composer(page).inputValue()).toContain('Ruter i dag (Fjordfrakt Transport):\nTo av pallene')
  await composer(page).press('Enter')
  await answer(page).getByText('bare et ekko').waitFor()
})
