import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { people, signIn, test } from './support/app.ts'
import { composer, press, search } from './support/page.ts'

test('a secret is kept, shown and shared, and the disk never learns it', async ({ openApp }) => {
  const app = await openApp()
  const { page, profile } = app
  const answers: string[] = []
  page.on('response', response => {
    if (response.url().includes('/vault/') && !response.url().includes('/reveal')) {
      response.text().then(text => answers.push(text), () => undefined)
    }
  })
  await signIn(page, people()[0]!)
  await page.getByRole('tab', { name: 'Team-hvelv' }).click()
  await page.getByRole('button', { name: 'Kortterminalen i butikken' }).waitFor()

  const secret = 'FORSTE-linje-7Qx\nANDRE-linje-7Qx '
  await press(page, 'Ny oppføring')
  await page.getByRole('textbox', { name: 'Navn', exact: true }).fill('Ovnen')
  const value = page.getByRole('textbox', { name: 'Verdi', exact: true })
  // What is marked in it isn't handed out: the middle button of the mouse pastes what was marked before.
  await page.getByRole('textbox', { name: 'Navn', exact: true }).press('Control+a')
  await value.fill(secret)
  await value.press('Control+a')
  await expect.poll(() => value.evaluate((field: HTMLTextAreaElement) => field.selectionEnd - field.selectionStart)).toBe(secret.length)
  const address = page.getByRole('textbox', { name: 'Adresse', exact: true })
  await address.click({ button: 'middle' })
  await expect.poll(() => address.inputValue()).toBe('Ovnen')
  await address.fill('')
  // What is typed at once takes the place of what was marked.
  await value.press('Control+a')
  await page.keyboard.type('ny')
  await expect.poll(() => value.inputValue()).toBe('ny')
  await value.fill(secret.slice(0, 9))
  // What opens behind the dialog gets none of it.
  const behind = composer(page)
  await page.keyboard.press('Alt+ArrowDown')
  await behind.waitFor()
  await page.keyboard.insertText(secret.slice(9, 20))
  await page.keyboard.press('Control+k')
  await page.getByRole('tab', { name: 'Alle', exact: true, includeHidden: true }).waitFor()
  await page.keyboard.insertText(secret.slice(20))
  expect([await value.inputValue(), await behind.inputValue()]).toEqual([secret, ''])
  await press(page, 'Vis verdien')
  await press(page, 'Legg til')
  await expect.poll(() => search(page).evaluate(field => field === document.activeElement)).toBe(true)
  await page.getByRole('tab', { name: 'Team-hvelv' }).click()
  await press(page, 'Ovnen')
  await press(page, 'Vis hemmeligheten')
  const shown = page.getByRole('textbox', { name: 'Den viste verdien' })
  expect(await shown.inputValue()).toBe(secret)
  // What is marked here can be pasted with the middle button of the mouse, and nobody clears that.
  await shown.dblclick()
  await page.keyboard.press('Control+a')
  expect(await shown.evaluate((field: HTMLTextAreaElement) => field.selectionEnd - field.selectionStart)).toBe(0)
  await page.getByRole('button', { name: 'Kopier', exact: true }).click()
  await page.getByText(/Utklippstavlen tømmes om/).waitFor()
  // The engine saves its session a few seconds after a field has changed.
  await page.waitForTimeout(4000)
  // Everything on the screen is copied, but for the value.
  await page.getByText('Hele teamet').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.press('Control+c')

  await press(page, 'Deling')
  const colleague = page.getByRole('textbox', { name: /^E-postadressen/ })
  await colleague.press('Control+v')
  expect(await colleague.inputValue()).toMatch(/^(?!.*linje-7Qx).*Hele teamet/)
  await colleague.fill(people()[1]!.email)
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: `Fjern delingen med ${people()[1]!.email}` }).waitFor()
  await press(page, 'Logg')
  await page.getByText('Delt', { exact: true }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Ny oppføring' }).waitFor()

  const log = app.log()
  await app.close()
  expect([...answers, log].filter(text => text.includes('linje-7Qx'))).toEqual([])
  expect(filesWith(profile, 'linje-7Qx')).toEqual([])
})

/** Chromium writes some texts with a zero byte after each character. */
function filesWith(folder: string, text: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
    .filter(file => {
      const bytes = readFileSync(file)
      return bytes.includes(text) || bytes.includes(Buffer.from(text, 'utf16le'))
    })
}
