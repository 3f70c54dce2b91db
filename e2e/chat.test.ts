import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { fault, people, signIn, test } from './support/app.ts'
import { conversations, message, openConversation, row, write } from './support/page.ts'

test('two people write to each other, and a restart keeps them signed in', async ({ openApp }) => {
  const [kari, ola] = people()
  const [first, second] = await Promise.all([openApp(), openApp()])
  await Promise.all([signIn(first.page, kari!), signIn(second.page, ola!)])
  await Promise.all([openConversation(first.page, ola!.name), openConversation(second.page, kari!.name)])

  const text = `Møtes vi ${Date.now()}? 🥐`
  await write(first.page, text)
  await message(second.page, text).waitFor({ timeout: 3000 })
  // Who hears the page is told, and of their own messages nothing.
  const told = (page: Page) => page.getByRole('status').filter({ hasText: text }).count()
  await expect.poll(() => told(second.page)).toBe(1)
  expect(await told(first.page)).toBe(0)

  await message(first.page, text).waitFor()
  await first.close()
  const again = await openApp({ profile: first.profile })
  await openConversation(again.page, ola!.name)
  await message(again.page, text).waitFor()
  expect(await message(again.page, text).count()).toBe(1)
})

test('a message written just before quitting is sent once, at the next start', async ({ openApp }) => {
  const [kari, ola] = people()
  const app = await openApp()
  await signIn(app.page, kari!)
  await openConversation(app.page, ola!.name)
  const text = `Rett før jeg går ${Date.now()}`
  const mend = await fault({ path: '/messages', status: 503 })
  await write(app.page, text)
  await message(app.page, text).waitFor()
  await app.close()
  await mend()

  const again = await openApp({ profile: app.profile })
  await openConversation(again.page, ola!.name)
  // The list tells what the server has.
  await row(again.page, ola!.name).getByText(`Du: ${text}`).waitFor()
  await message(again.page, text).first().waitFor()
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
  await conversations(page).waitFor()
})
