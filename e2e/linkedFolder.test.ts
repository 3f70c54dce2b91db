import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, vi } from 'vitest'
import { downloadsOf, people, signIn, test } from './support/app.ts'
import { conversations, press } from './support/page.ts'

/** The small window that has this button. */
const dialog = (page: Page, button: string) =>
  vi.waitFor(async () => {
    for (const other of page.context().pages()) {
      if (await other.getByRole('button', { name: button, exact: true }).isVisible().catch(() => false)) return other
    }
    throw new Error(`Nothing asks "${button}"`)
  }, 60_000)

async function manage(page: Page): Promise<void> {
  await page.keyboard.press('F10')
  await page.getByRole('menuitem', { name: 'Koblede mapper…' }).click()
}

test('a folder is linked, what arrives there goes up, and it is let go again', async ({ openApp }) => {
  const app = await openApp()
  const { page } = app
  await signIn(page, people()[0]!)
  await conversations(page).waitFor()
  const folder = downloadsOf(app)
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'Gammel.txt'), 'lå her')

  await manage(page)
  await press(await dialog(page, 'Koble til mappe…'), 'Koble til mappe…')
  await press(await dialog(page, 'Velg'), 'Velg')
  await expect.poll(app.log, { timeout: 30_000 }).toContain(`watching ${folder}`)

  writeFileSync(join(folder, 'Faktura.crdownload'), 'kr 100')
  renameSync(join(folder, 'Faktura.crdownload'), join(folder, 'Faktura fra Nord.txt'))
  await expect.poll(app.log, { timeout: 30_000 }).toContain('Faktura fra Nord.txt is in your Drive')
  await page.getByRole('tab', { name: 'Filer' }).click()
  await press(page, 'Mine filer')
  await page.getByRole('button', { name: 'Faktura fra Nord.txt', exact: true }).waitFor()
  expect(await page.getByText('Gammel.txt').count()).toBe(0)

  await manage(page)
  const box = await dialog(page, 'Koble fra')
  const closed = box.waitForEvent('close')
  await box.keyboard.press('Escape')
  await closed
  expect(readFileSync(join(app.profile, 'linked-folder.json'), 'utf8')).toContain(folder)
  await manage(page)
  await press(await dialog(page, 'Koble fra'), 'Koble fra')
  await expect.poll(() => readFileSync(join(app.profile, 'linked-folder.json'), 'utf8')).toBe('{"folder":null}')
})
