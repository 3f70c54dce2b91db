/*
 * Links a download folder to the app, lets a file arrive there and follows it up to the Drive,
 * then breaks the link again. A file that lay there before the link has to stay out. The small
 * windows that ask are pages of their own in the same context, so the helpers look for them by the
 * button they show. What happened is read from the app's log, from the main page and from
 * `linked-folder.json` in the profile.
 */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, vi } from 'vitest'
import { downloadsOf, people, signIn, test } from './support/app.ts'
import { conversations, press } from './support/page.ts'

/** The small window that has this button. */
const dialog = (page: Page, button: string) =>
  vi.waitFor(async () => {
    // Each round lists the pages afresh, because the window may open late. A page that closes
    // while it is asked counts as not having the button.
    for (const other of page.context().pages()) {
      if (await other.getByRole('button', { name: button, exact: true }).isVisible().catch(() => false)) return other
    }
    throw new Error(`Nothing asks "${button}"`)
  }, 60_000)

/** Answers it with the button or a key. It may be gone before the press has ended. */
async function answer(page: Page, button: string, key?: string): Promise<void> {
  const box = await dialog(page, button)
  const pressed = key ? box.keyboard.press(key) : press(box, button)
  // The press is under way already, and the wait for `close` begins in the same turn, so a window
  // that closes at once is not missed.
  await Promise.all([box.waitForEvent('close'), pressed.catch(() => {})])
}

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
  await answer(page, 'Koble til mappe…')
  await answer(page, 'Velg')
  await expect.poll(app.log).toContain(`watching ${folder}`)

  // The content is complete before the rename, so the final name never stands for half a file.
  writeFileSync(join(folder, 'Faktura.crdownload'), 'kr 100')
  renameSync(join(folder, 'Faktura.crdownload'), join(folder, 'Faktura fra Nord.txt'))
  await expect.poll(app.log).toContain('Faktura fra Nord.txt is in your Drive')
  await page.getByRole('tab', { name: 'Filer' }).click()
  await press(page, 'Mine filer')
  await page.getByRole('button', { name: 'Faktura fra Nord.txt', exact: true }).waitFor()
  // `count` doesn't wait. It means something only because the newer file is already on show.
  expect(await page.getByText('Gammel.txt').count()).toBe(0)

  await manage(page)
  // Escape has to leave the link as it was: the folder still stands in the file afterwards.
  await answer(page, 'Koble fra', 'Escape')
  expect(readFileSync(join(app.profile, 'linked-folder.json'), 'utf8')).toContain(folder)
  await manage(page)
  await answer(page, 'Koble fra')
  await expect.poll(() => readFileSync(join(app.profile, 'linked-folder.json'), 'utf8')).toBe('{"folder":null}')
})
