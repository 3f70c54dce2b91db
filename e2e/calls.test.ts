import type { Page } from 'playwright-core'
import { people, signIn, test } from './support/app.ts'
import { message, openConversation, press, row } from './support/page.ts'

/** Waits until so many pictures move. */
const seesPictures = (page: Page, count: number) =>
  page.waitForFunction(
    wanted => [...document.querySelectorAll('video')].filter(video => video.currentTime > 0).length === wanted,
    count,
  )
const hears = (page: Page) =>
  page.waitForFunction(() => [...document.querySelectorAll('audio')].some(audio => audio.currentTime > 0))

test('a colleague is called, answers, and both see and hear each other', async ({ openApp }) => {
  const [ingrid, jonas] = await Promise.all(people().slice(0, 2).map(async person => {
    const { page } = await openApp({ testPicture: true })
    await signIn(page, person)
    return page
  })) as [Page, Page]
  await openConversation(ingrid, 'Jonas Berg')
  await press(ingrid, 'Videosamtale')
  await ingrid.getByText('Jonas Berg ringer…').waitFor()

  await jonas.getByRole('alert', { name: 'Videosamtale fra Ingrid Aune' }).waitFor()
  await press(jonas, 'Svar')
  await Promise.all([ingrid, jonas].flatMap(page => [seesPictures(page, 2), hears(page)]))

  await press(jonas, 'Rekk opp hånda')
  await press(ingrid, 'Deltakere')
  await ingrid.getByText('Hånd oppe · nummer 1').waitFor()
  await press(jonas, /^Chat$/)
  await jonas.getByRole('textbox', { name: 'Melding til møtet' }).fill('Hører du meg?')
  await jonas.keyboard.press('Enter')
  await press(ingrid, /^Chat$/)
  await ingrid.getByRole('log').getByText('Hører du meg?').waitFor()

  await press(jonas, 'Forlat møtet')
  await openConversation(jonas, 'Ingrid Aune')
  await seesPictures(ingrid, 1)
  await press(ingrid, 'Avslutt møtet')

  await press(ingrid, /^Ring$/)
  await press(jonas, 'Avvis')
  await ingrid.getByText('Jonas Berg avslo').waitFor()
  await message(jonas, '📞 Tapt anrop — Jonas Berg svarte ikke.').waitFor()
  await press(ingrid, 'Avslutt møtet')
  await message(ingrid, '📞 Tapt anrop').waitFor()
})

test('somebody books a meeting room for a group, which finds the way there in the conversation', async ({ openApp }) => {
  const { page } = await openApp()
  await signIn(page, people()[0]!)
  await openConversation(page, 'Fredagskake')
  const plan = async () => {
    await row(page, 'Fredagskake').click({ button: 'right' })
    await press(page, 'Planlegg møte …')
    await page.getByText('Bookes i Bakstua.').waitFor()
    await press(page, 'I morgen 09:00')
    await press(page, 'Book møtet')
  }
  await plan()
  const notice = message(page, 'Møte booket: «Fredagskake»')
  await notice.waitFor()
  await plan()
  await page.getByRole('alert').filter({ hasText: 'Rommet er opptatt til 09:30.' }).waitFor()
  await page.keyboard.press('Escape')
  await notice.getByRole('link').first().click()
  await page.getByRole('button', { name: 'Bli med i møtet' }).waitFor()
})
