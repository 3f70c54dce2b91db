import { expect } from 'vitest'
import type { Page } from 'playwright-core'
import { fault, people, signIn, test } from './support/app.ts'

const composer = (page: Page) => page.locator('textarea')
const message = (page: Page, text: string) => page.getByRole('article').getByText(text)
const openDirect = (page: Page, name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) }).first().click()

test('two people write to each other, and a restart keeps them signed in', async ({ openApp }) => {
  const [kari, ola] = people()
  const [first, second] = await Promise.all([openApp(), openApp()])
  await Promise.all([signIn(first.page, kari!), signIn(second.page, ola!)])
  await Promise.all([openDirect(first.page, ola!.name), openDirect(second.page, kari!.name)])

  const text = `Møtes vi ${Date.now()}? 🥐`
  await composer(first.page).fill(text)
  await composer(first.page).press('Enter')
  await message(second.page, text).waitFor({ timeout: 3000 })

  await message(first.page, text).waitFor()
  await first.close()
  const again = await openApp({ profile: first.profile })
  await openDirect(again.page, ola!.name)
  await message(again.page, text).waitFor()
  expect(await message(again.page, text).count()).toBe(1)
})

test('a message written just before quitting is sent once, at the next start', async ({ openApp }) => {
  const [kari, ola] = people()
  const app = await openApp()
  await signIn(app.page, kari!)
  await openDirect(app.page, ola!.name)
  const text = `Rett før jeg går ${Date.now()}`
  const mend = await fault({ path: '/messages', status: 503 })
  await composer(app.page).fill(text)
  await composer(app.page).press('Enter')
  await message(app.page, text).waitFor()
  await app.close()
  await mend()

  const again = await openApp({ profile: app.profile })
  await openDirect(again.page, ola!.name)
  await message(again.page, text).waitFor()
  await again.page.getByText('Sender…').waitFor({ state: 'detached' })
  expect(await message(again.page, text).count()).toBe(1)
})

test('a wrong password and a server that is down are told, and nothing typed is lost', async ({ openApp }) => {
  const [kari] = people()
  const { page } = await openApp()
  await signIn(page, { ...kari!, password: 'feil' })
  await page.getByRole('alert').waitFor()
  expect(await page.getByRole('textbox', { name: 'E-post' }).inputValue()).toBe(kari!.email)

  const mend = await fault({ path: '/api/auth', cut: true })
  await page.getByLabel('Passord', { exact: true }).fill(kari!.password)
  await page.getByRole('button', { name: 'Logg inn' }).click()
  await page.getByText('Kunne ikke koble til Zelto').waitFor()
  await mend()
  await page.getByRole('button', { name: 'Logg inn' }).click()
  await page.getByRole('list', { name: 'Samtaler' }).waitFor()
})
