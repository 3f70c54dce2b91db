/*
 * Covers ways to reach people and messages: searching with the keys alone, joining a group by its
 * link, and forwarding and archiving. The group test runs two apps side by side, so that one
 * person sees what the other does. The helpers find things by their visible names, and texts
 * written in the tests carry the time to tell them from older ones.
 */
import { expect } from 'vitest'
import type { Page } from 'playwright-core'
import { people, signIn, test } from './support/app.ts'

const search = (page: Page) => page.getByRole('textbox', { name: 'Søk i samtaler, meldinger og kollegaer' })
/**
 * A plain string also matches longer names that contain it, so the first match in the page is
 * taken.
 */
const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).first().click()
const message = (page: Page, text: string) => page.getByRole('article').getByText(text)

/**
 * Returns only once the message is in the conversation. Calls one after another thus keep their
 * order, which the forwarding test depends on.
 */
async function write(page: Page, text: string) {
  const composer = page.getByPlaceholder('Skriv en melding…')
  await composer.fill(text)
  await composer.press('Enter')
  await message(page, text).waitFor()
}

test('a search by keys finds a colleague, and a message from long ago', async ({ openApp }) => {
  const [ingrid] = people()
  const { page } = await openApp()
  await signIn(page, ingrid!)
  await search(page).fill('østb')
  await page.getByRole('region', { name: 'KOLLEGAER' }).getByText('Åse Østby').waitFor()
  // No arrow key is needed: Enter opens the colleague found, and the search then empties itself.
  await search(page).press('Enter')
  await page.getByRole('button', { name: 'Åse Østby — samtaledetaljer' }).waitFor()
  await expect.poll(() => search(page).inputValue()).toBe('')

  await search(page).fill('tannlegetime')
  const hits = page.getByRole('region', { name: 'MELDINGER' }).getByRole('button')
  // nth counts from zero, so this waits for nine hits. The eighth, nth(7), is the one to open, and
  // eight presses of ArrowDown have to arrive there.
  await hits.nth(8).waitFor()
  const found = await hits.nth(7).innerText()
  for (let count = 0; count < 8; count += 1) await search(page).press('ArrowDown')
  await search(page).press('Enter')
  await page.getByRole('button', { name: 'Drift — samtaledetaljer' }).waitFor()
  // Drops what stands before the first ": " and keeps later ones: "Drift: Husk: kl. 9" becomes
  // "Husk: kl. 9".
  const text = found.split(': ').slice(1).join(': ').trim()
  // In a window 800 high, a message has to lie between 100 and 740 to count as seen. As long as
  // none is drawn, the answer is false and the poll goes on.
  const isInView = () => message(page, text).evaluateAll(all =>
    all.some(one => one.getBoundingClientRect().top > 100 && one.getBoundingClientRect().bottom < innerHeight - 60))
  await expect.poll(isInView, { timeout: 10_000 }).toBe(true)
  await page.getByRole('button', { name: /^Til bunnen/ }).waitFor()
})

test('somebody makes a group, and a colleague joins it by a link', async ({ openApp }) => {
  const [ingrid, jonas] = people()
  const [{ page: hers }, { page: his }] = await Promise.all([openApp(), openApp()])
  await Promise.all([signIn(hers, ingrid!), signIn(his, jonas!)])
  const title = `Sommerfest ${Date.now()}`
  await press(hers, 'Ny melding')
  await press(hers, 'Ny gruppe eller kanal')
  const create = hers.getByRole('button', { name: 'Opprett samtale' })
  await hers.getByRole('textbox', { name: 'Navn på samtalen' }).fill(title)
  // A title alone doesn't make a group; the button works only after a colleague has been added.
  expect(await create.isDisabled()).toBe(true)
  await hers.getByRole('textbox', { name: 'Søk etter en kollega' }).fill('silje')
  await hers.getByRole('dialog').getByRole('button', { name: /^Silje Moen/ }).waitFor()
  await hers.keyboard.press('Enter')
  await create.click()
  await write(hers, 'Hvem tar med grillen?')

  await press(hers, `${title} — samtaledetaljer`)
  await press(hers, 'Lag invitasjonslenke')
  const link = await hers.getByText('/chat/invite#').innerText()
  // The link that others may have by now is only replaced by a second press.
  await press(hers, 'Lag ny invitasjonslenke')
  // Choosing this between the two presses calls off the replacing. The link read above stays
  // valid, and Jonas joins with it below.
  await press(hers, '30 dager')
  await hers.getByRole('button', { name: 'Lag ny invitasjonslenke' }).waitFor()

  await press(his, /konto og innstillinger/)
  await his.getByRole('menu').getByText('Inviter til Zelto').click()
  const field = his.getByRole('textbox', { name: 'Invitasjonslenke' })
  // An address that is no invitation has to be turned down, and the field has to take the right
  // one afterwards.
  await field.fill('https://example.com/')
  await press(his, 'Vis invitasjon')
  await his.getByText('Dette er ikke en Zelto-gruppeinvitasjon.').waitFor()
  await field.fill(link)
  await press(his, 'Vis invitasjon')
  // Ingrid and Silje are the two; Jonas isn't counted before he has joined.
  await his.getByText('2 deltakere · Stage').waitFor()
  await press(his, 'Bli med i gruppen')
  await message(his, 'Hvem tar med grillen?').waitFor()
  await write(his, 'Det gjør jeg')
  await hers.keyboard.press('Escape')
  await message(hers, 'Det gjør jeg').waitFor()
})

test('chosen messages are forwarded in their order, and an archived conversation comes back', async ({ openApp }) => {
  const [ingrid] = people()
  const { page } = await openApp()
  await signIn(page, ingrid!)
  const row = (name: string) => page.getByRole('list', { name: 'Samtaler' }).getByRole('button', { name: new RegExp(`^${name}`) })
  await row('Tariq Hussain').first().click()
  const texts = ['Først', 'Så', 'Til slutt'].map(word => `${word} ${Date.now()}`)
  for (const text of texts) await write(page, text)
  await message(page, texts[2]!).click({ button: 'right' })
  // The last message is chosen first and the first one after it, against their order. They have to
  // arrive in the order in which they were written.
  await press(page, 'Velg')
  await page.getByText(texts[0]!).last().click()
  await press(page, 'Videresend valgte')
  await page.getByRole('textbox', { name: 'Søk i samtaler', exact: true }).fill('marte')
  await page.getByRole('dialog', { name: 'Videresend til' }).getByRole('button', { name: /^Marte Lien/ }).click()
  await page.getByRole('button', { name: 'Marte Lien — samtaledetaljer' }).waitFor()
  await message(page, texts[2]!).waitFor()
  const arrived = await page.getByRole('article').allInnerTexts()
  // Gives the place of each text among the messages there. With 12 of them the result is 10, -1,
  // 11: the two chosen ones at the end, and the middle one, never chosen, not found.
  expect(texts.map(text => arrived.findIndex(one => one.includes(text)))).toEqual([
    arrived.length - 2, -1, arrived.length - 1,
  ])

  await row('Marte Lien').click({ button: 'right' })
  await press(page, 'Arkiver')
  await press(page, 'Arkiverte samtaler')
  await row('Marte Lien').click({ button: 'right' })
  await press(page, 'Hent frem fra arkivet')
  // This row shows that the ordinary list is back, so the row of Marte Lien found next isn't the
  // one in the archive.
  await row('Tariq Hussain').first().waitFor()
  await row('Marte Lien').waitFor()
})
