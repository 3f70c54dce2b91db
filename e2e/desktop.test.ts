/*
 * Checks what the app does beyond its own page: signing in through the system browser, links from
 * outside, menus and zoom, files on the disk, and notifications. Results are therefore also read
 * from the log, the profile and the downloads folder. Where a test needs real ids, ask fetches
 * them from the workspace through the signed-in page, and links and picture addresses are built
 * from them.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { downloadsOf, launchAgain, people, signIn, systemBrowser, test, type Person } from './support/app.ts'
import { composer, conversations, message, openConversation, press, write } from './support/page.ts'

const STAGE = 'https://stage.zelto.localhost'
const item = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true })

/** Asks the workspace in the name of an account, as the page's own calls do. */
const ask = (page: Page, { email }: Person, path: string) =>
  page.evaluate(
    async ([account, url]) => {
      // The header names the account by environment and e-mail, so one window can ask for Ingrid
      // as well as for Jonas. Both values are passed in, since code run in the page can't see the
      // variables of the test.
      const answer = await fetch(url!, { headers: { 'x-zelto-account': account! } })
      const location = answer.headers.get('x-zelto-location')
      // An answer with a location gives that address instead of its body. pictureAddress relies on
      // this for its result; the inbox, messages and session are read as JSON.
      return location ?? (await answer.json())
    },
    [`${STAGE}|${email}`, `zelto://app/env/stage${path}`],
  )

test('people sign in through the browser, keep apart, and links find the app in every state', async ({ openApp }) => {
  const [ingrid, jonas] = people()
  const app = await openApp()
  const { page } = app
  await press(page, 'Fortsett med Zelto')
  const browser = await systemBrowser(app)
  await browser.getByLabel('E-post').fill(ingrid!.email)
  await browser.getByLabel('Passord').fill(ingrid!.password)
  await press(browser, 'Logg inn')
  await conversations(page).waitFor()

  await press(page, /konto og innstillinger/)
  await press(page, 'Legg til konto')
  await signIn(page, jonas!)
  await page.getByRole('button', { name: new RegExp(`^${jonas!.name}.*konto og innstillinger`) }).waitFor()

  const { conversations: rows } = await ask(page, jonas!, '/api/team-chat/inbox')
  // Takes the first conversation of Jonas's inbox; with an empty inbox this line throws.
  const [{ company_slug: company, conversation_id: id }] = rows
  // Here the link reaches an app that is already running. After the close below, a link to the
  // same conversation is what starts it.
  await launchAgain(app, `vaduzuzev://meldinger?doc=${company}:${id}&msg=1`)
  await composer(page).waitFor()
  await app.close()

  const again = await openApp({ profile: app.profile, link: `vaduzuzev://meldinger?doc=${company}:${id}` })
  await composer(again.page).waitFor()
  // Both accounts have to survive the restart, and each has to answer with its own address rather
  // than that of the selected one.
  for (const person of [ingrid!, jonas!]) {
    expect(await ask(again.page, person, '/api/auth/session')).toMatchObject({ user: { email: person.email } })
  }
  // A link into another environment belongs in the system browser, although its path looks like
  // one of the app's own.
  const elsewhere = 'https://prod.zelto.localhost/meldinger?doc=solbakken:1'
  await write(again.page, elsewhere)
  await again.page.getByRole('link', { name: elsewhere }).click()
  await expect.poll(async () => (await systemBrowser(again)).url()).toBe(elsewhere)
  // What a stranger's link carries must not sign anybody in, nor reach the log.
  await launchAgain(again, 'vaduzuzev://auth/#t=hemmelig-1&n=authjs.session-token&s=x')
  await launchAgain(again, 'vaduzuzev://ukjent/#t=hemmelig-2')
  await expect.poll(again.log).toContain('deeplink refused: vaduzuzev://ukjent/')
  // The log was first polled for the refusal of the second link, so this check doesn't run too
  // early. The refusal names the address without what follows the "#".
  expect(again.log()).not.toContain('hemmelig')
})

test('menus, their keys and zoom work, and a reload keeps the zoom', async ({ openApp }) => {
  const [ingrid] = people()
  const { page, profile } = await openApp()
  await signIn(page, ingrid!)
  await conversations(page).waitFor()
  const width = () => page.evaluate(() => innerWidth)
  const before = await width()
  await page.keyboard.press('F10')
  await item(page, 'Zoom inn').click()
  // Zooming in makes the pixels of the page larger, so fewer fit in the window and innerWidth
  // falls.
  await expect.poll(width).toBeLessThan(before)
  const zoomed = await width()
  await page.reload()
  await conversations(page).waitFor()
  await expect.poll(width).toBe(zoomed)
  expect(JSON.parse(readFileSync(join(profile, 'preferences.json'), 'utf8'))).toEqual({ zoom: 0.5 })

  const search = page.getByPlaceholder(/^Søk/).first()
  await search.fill('Kopier meg')
  await search.press('Control+a')
  await search.click({ button: 'right' })
  await item(page, 'Marker alt').click()
  await search.click({ button: 'right' })
  await item(page, 'Klipp ut').click()
  // The field has to be empty before the paste, or the text found afterwards could simply be the
  // old one.
  await expect.poll(() => search.inputValue()).toBe('')
  await search.click({ button: 'right' })
  await item(page, 'Lim inn').click()
  await expect.poll(() => search.inputValue()).toBe('Kopier meg')
})

test('attachments land in the downloads, side by side, or where the person says', async ({ openApp }) => {
  const [ingrid] = people()
  const app = await openApp()
  const { page } = app
  await signIn(page, ingrid!)
  await conversations(page).waitFor()
  const url = await pictureAddress(page, ingrid!)

  // Both downloads start together and ask for the same name, so they compete for it; neither may
  // overwrite the other.
  const both = await page.evaluate(
    address => Promise.all([1, 2].map(() => window.zelto!.download(address, '../Kake på bordet.png'))),
    url,
  )
  expect(both).toEqual([true, true])
  // The "../" doesn't lead out of the folder but becomes a "_". The copy with "(2)" sorts first,
  // since a space comes before a dot.
  const files = ['_Kake på bordet (2).png', '_Kake på bordet.png']
  expect(readdirSync(downloadsOf(app)).toSorted()).toEqual(files)
  const [one, two] = files.map(file => statSync(join(downloadsOf(app), file)).size)
  // Without a lower limit two empty files would pass as equal.
  expect(one).toBeGreaterThan(1000)
  expect(one).toBe(two)

  // Not awaited yet: the promise settles once the panel is answered, so waiting here would block
  // the steps that answer it.
  const saving = page.evaluate(address => window.zelto!.saveAs(address, 'Kake.png'), url)
  const panel = await page.context().waitForEvent('page')
  await panel.getByLabel('Navn').fill('Valgt.png')
  await panel.getByRole('button', { name: 'Lagre' }).click()
  expect(await saving).toBe(true)
  expect(existsSync(join(downloadsOf(app), 'Valgt.png'))).toBe(true)
  expect(await page.evaluate(address => window.zelto!.copyImage(address), url)).toBe(true)
})

test('a new message is told once, and answered where it is told', async ({ openApp }) => {
  const [ingrid, jonas] = people()
  const [one, two] = await Promise.all([openApp(), openApp()])
  await Promise.all([signIn(one.page, ingrid!), signIn(two.page, jonas!)])
  await Promise.all([conversations(one.page).waitFor(), conversations(two.page).waitFor()])
  // The first look at an account tells nothing.
  await one.page.waitForFunction(() => document.title.startsWith('('))

  await openConversation(two.page, ingrid!.name)
  // The time makes both texts unique, so the locators can't hit a message from an earlier run.
  const [question, answer] = [`Rekker du bussen ${Date.now()}?`, `Akkurat ${Date.now()}`]
  await write(two.page, question)
  const notification = one.page.getByRole('alert').filter({ hasText: question })
  await notification.getByPlaceholder('Skriv et svar').fill(answer)
  await notification.getByPlaceholder('Skriv et svar').press('Enter')
  await message(two.page, answer).waitFor()
  expect(await notification.count()).toBe(0)
})

/** The address of a stored picture, as the server names it for a short time. */
async function pictureAddress(page: Page, person: Person): Promise<string> {
  const { conversations: rows } = await ask(page, person, '/api/team-chat/inbox')
  // Goes through the inbox in its order, up to 100 messages per conversation, and returns at the
  // first picture. An answer without messages counts as an empty list.
  for (const { company_slug: company, conversation_id: id } of rows) {
    const path = `/api/team-chat/conversations/${id}`
    const { messages = [] } = await ask(page, person, `${path}/messages?company=${company}&limit=100`)
    // Looks at the first attachment only, which is why the address below can ask for
    // attachments/0.
    const found = messages.find((one: { attachments?: { content_type: string }[] }) =>
      one.attachments?.[0]?.content_type.startsWith('image/'),
    )
    if (found) return ask(page, person, `${path}/messages/${found.message_seq}/attachments/0?company=${company}`)
  }
  // Fails here with a clear reason instead of handing the caller an undefined address.
  throw new Error('The example conversations hold no picture')
}
