/*
 * Starts the app with a link to a document, gives a colleague access and takes it away again, then
 * shares another document in a conversation. At the end the first link is sent as a message and
 * has to lead to the same document from there.
 */
import { expect } from 'vitest'
import { people, signIn, test } from './support/app.ts'
import { message, openConversation, press, write } from './support/page.ts'

test('a link opens its document, which colleagues get access to and find in a conversation', async ({ openApp }) => {
  const [ingrid] = people()
  const link = 'vaduzuzev://filer/leieavtale?environment=https://stage.zelto.localhost'
  // The link is given before anybody has signed in, so the app has to hold on to it and open the
  // document afterwards.
  const { page } = await openApp({ link })
  await signIn(page, ingrid!)
  await page.getByRole('heading', { name: 'Leieavtale Storgata 4.pdf' }).waitFor()
  await press(page, 'Gi tilgang')
  await page.getByRole('textbox', { name: 'E-postadresse' }).fill('emil.strand@solbakken.example')
  // In a narrow window the form comes from the bottom, and its buttons stand where Nuvra's is.
  await page.setViewportSize({ width: 600, height: 800 })
  // Playwright clicks only when the button itself would receive the click, so this fails if
  // something lies over it.
  await page.getByRole('dialog').getByRole('button', { name: 'Gi tilgang' }).click()
  await page.setViewportSize({ width: 1180, height: 800 })
  const access = page.getByRole('listitem').filter({ hasText: 'Emil Strand' })
  await access.waitFor()
  // Searched within Emil's entry, so the button can't be that of somebody else.
  await press(access, /^Fjern/)
  await access.waitFor({ state: 'detached' })

  await page.getByRole('tab', { name: 'Alle meldinger' }).click()
  await openConversation(page, 'Fredagskake')
  await press(page, 'Legg ved')
  await page.getByRole('menuitem', { name: 'Zelto Drive' }).click()
  const dialog = page.getByRole('dialog')
  await press(dialog, 'Felles')
  await press(dialog, 'Velg Åpningstider')
  await dialog.getByRole('radio', { name: /Gi deltakerne lesetilgang/ }).check()
  await dialog.getByRole('button', { name: 'Del', exact: true }).click()
  await dialog.waitFor({ state: 'detached' })
  const card = page.getByRole('article').getByRole('button', { name: /Åpningstider i sommer/ })
  await card.click()
  await page.getByRole('heading', { name: 'Åpningstider i sommer.pdf' }).waitFor()

  // Such a link also leads there from a message.
  await page.getByRole('tab', { name: 'Alle meldinger' }).click()
  await write(page, `Se her: ${link}`)
  await message(page, 'Se her').getByRole('link').click()
  // Exactly one heading: the link has to open the document, and not a second time beside itself.
  await expect.poll(() => page.getByRole('heading', { name: 'Leieavtale Storgata 4.pdf' }).count()).toBe(1)
})
