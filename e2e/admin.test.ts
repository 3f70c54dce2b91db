import { people, signIn, test } from './support/app.ts'
import { press } from './support/page.ts'

test('an administrator sees who is here, follows one person and closes a page for them', async ({ openApp }) => {
  const { page } = await openApp()
  await signIn(page, people()[0]!)
  await page.getByRole('tab', { name: 'Superadmin' }).click()
  await page.getByRole('button', { name: 'Ingrid Aune, pålogget' }).waitFor()
  await press(page, 'Jonas Berg')
  await page.getByText('Åpnet').first().waitFor()
  // The list below has a button of that name, too.
  await page.getByRole('button', { name: 'Sidetilgang' }).last().click()

  const kitchen = (state: string) => page.getByRole('button', { name: `/produksjon/ovner ${state}` })
  await kitchen('åpen').focus()
  await page.keyboard.press('Enter')
  await press(page, 'Blokker siden')
  await kitchen('blokkert').waitFor()
  await page.getByText('Alt er åpent unntatt det som er blokkert (3).').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('textbox', { name: 'Finn en person' }).fill('ingrid')
  await press(page, /super admin$/)
  await page.getByText('Super admin åpner alle sider.').waitFor()
})
