import { people, signIn, test } from './support/app.ts'
import { message, openConversation, press } from './support/page.ts'

test('the people of a channel change what its brief covers, look at it and post it', async ({ openApp }) => {
  const { page } = await openApp()
  await signIn(page, people()[0]!)
  await openConversation(page, 'Morgenbrief')
  await press(message(page, 'Én forsinkelse siden sist'), 'Rapportinnstillinger')
  const settings = page.getByRole('dialog', { name: 'Rapportinnstillinger — morgenbrief' })
  const lines = settings.getByRole('textbox', { name: 'Linjer om hver ting' })
  await lines.fill('1 linje')
  await lines.press('Enter')
  await settings.getByText('Linjer om hver ting: 3 → 1').waitFor()
  await press(settings, 'Forhåndsvis rapporten')
  await settings.getByText('FORHÅNDSVISNING').waitFor()
  await press(settings, 'Kjør nå')
  await settings.getByText('Dagens brief er postet i kanalen.').waitFor()
  await page.keyboard.press('Escape')
  await message(page, /• og \d+ til/).waitFor()
})
