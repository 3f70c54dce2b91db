import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { people, signIn, test } from './support/app.ts'

const openSecure = (page: Page) => page.getByRole('button', { name: /^Lønnssamtaler/ }).first().click()

const said = (page: Page, text: string) => page.getByRole('article').getByText(text)

async function write(page: Page, text: string) {
  await page.locator('textarea').fill(text)
  await page.locator('textarea').press('Enter')
}

test('a secure conversation survives a crash on both sides, and leaves no word behind', async ({ openApp, workspace }) => {
  const [ingrid, jonas] = people()
  const [first, second] = await Promise.all([openApp(), openApp()])
  await Promise.all([signIn(first.page, ingrid!), signIn(second.page, jonas!)])
  await Promise.all([openSecure(first.page), openSecure(second.page)])
  await write(first.page, 'Kråkebolle én')
  await said(second.page, 'Kråkebolle én').waitFor()
  await write(second.page, 'Kråkebolle to')
  await said(first.page, 'Kråkebolle to').waitFor()

  await Promise.all([first.close('SIGKILL'), second.close('SIGKILL')])
  const [again, other] = await Promise.all([openApp({ profile: first.profile }), openApp({ profile: second.profile })])
  await Promise.all([openSecure(again.page), openSecure(other.page)])
  await write(again.page, 'Kråkebolle tre')
  for (const { page } of [again, other]) {
    for (const number of ['én', 'to', 'tre']) await said(page, `Kråkebolle ${number}`).waitFor()
  }

  await Promise.all([again.close(), other.close()])
  const folders = [first.profile, second.profile, workspace]
  const files = folders.flatMap(folder =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter(entry => entry.isFile())
      .map(entry => join(entry.parentPath, entry.name)),
  )
  const words = [Buffer.from('Kråkebolle'), Buffer.from('Kråkebolle', 'latin1'), Buffer.from('Kråkebolle', 'utf16le')]
  const telling = files.filter(file => words.some(word => readFileSync(file).includes(word)))
  expect(telling).toEqual([])
})
