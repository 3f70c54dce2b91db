import type { Page } from 'playwright-core'
import { expect, vi } from 'vitest'
import { call, cutLine, fault, people, signIn, test, type Person } from './support/app.ts'
import { composer, message, openConversation, press, row } from './support/page.ts'

/** Waits until so many pictures move. */
const seesPictures = (page: Page, count: number) =>
  page.waitForFunction(
    wanted => [...document.querySelectorAll('video')].filter(video => video.currentTime > 0).length === wanted,
    count,
  )
const hears = (page: Page) =>
  page.waitForFunction(() => [...document.querySelectorAll('audio')].some(audio => audio.currentTime > 0))

/** The window in which the meeting of this app goes on; `address` is part of its page's. */
const meetingWindow = (page: Page, address = '/call.html') =>
  vi.waitFor(() => {
    const room = page.context().pages().find(one => one.url().includes(address))
    if (!room) throw new Error('No meeting window has opened')
    return room
  }, 60_000)

/** A card that comes under a resting pointer takes no click at first. */
async function pickUp(page: Page): Promise<void> {
  await page.getByRole('alert', { name: /amtale fra / }).waitFor()
  await page.mouse.move(1, 1)
  await press(page, 'Svar')
}

/** The window goes before the driver has heard that it pressed. */
const leave = (room: Page, button: string) =>
  Promise.all([room.waitForEvent('close'), press(room, button).catch(() => undefined)])

test('a colleague is called, answers, and both see and hear each other beside their chats', async ({ openApp }) => {
  const [ingrid, jonas] = await Promise.all(people().slice(0, 2).map(async person => {
    const { page } = await openApp({ testPicture: true })
    await signIn(page, person)
    return page
  })) as [Page, Page]
  await openConversation(ingrid, 'Jonas Berg')
  await press(ingrid, 'Videosamtale')
  const hers = await meetingWindow(ingrid)
  await hers.getByText('Jonas Berg ringer…').waitFor()

  await jonas.getByRole('alert', { name: 'Videosamtale fra Ingrid Aune' }).waitFor()
  await press(jonas, 'Svar')
  const his = await meetingWindow(jonas)
  await Promise.all([hers, his].flatMap(page => [seesPictures(page, 2), hears(page)]))

  await press(his, 'Rekk opp hånda')
  await press(hers, 'Deltakere')
  await hers.getByText('Hånd oppe · nummer 1').waitFor()
  await press(his, /^Chat$/)
  await his.getByRole('textbox', { name: 'Melding til møtet' }).fill('Hører du meg? https://example.com/a')
  await his.keyboard.press('Enter')
  await press(hers, /^Chat$/)
  await hers.getByRole('log').getByText('Hører du meg?').getByRole('link').click()

  // What is written while the line is away stays in the field, and can be sent when it is back.
  await his.getByRole('textbox', { name: 'Melding til møtet' }).fill('Hører dere meg?')
  await cutLine(people()[1]!, 600)
  await hers.getByText('1 deltaker ·').waitFor()
  // His window hears of it by itself, and until then it takes what is written.
  await seesPictures(his, 1)
  await his.keyboard.press('Enter')
  await his.getByText('Meldingen ble ikke sendt. Prøv igjen.').waitFor()
  expect(await his.getByText('2 deltakere ·').isVisible()).toBe(true)
  await cutLine(people()[1]!, 0)
  await Promise.all([hers, his].map(page => seesPictures(page, 2)))
  await press(his, 'Send')
  await hers.getByRole('log').getByText('Hører dere meg?').waitFor()

  await jonas.getByText('pågår i møtevinduet').waitFor()
  await openConversation(jonas, 'Ingrid Aune')
  await leave(his, 'Forlat møtet')
  await seesPictures(hers, 1)
  await Promise.all([hers.waitForEvent('close'), press(ingrid, 'Forlat')])

  await composer(jonas).fill('Jeg ringer deg')
  await press(ingrid, /^Ring$/)
  await press(jonas, 'Avvis')
  // A call interrupts nobody who writes.
  await jonas.locator('textarea:focus').waitFor()
  const alone = await meetingWindow(ingrid)
  await alone.getByText('Jonas Berg avslo').waitFor()
  await message(jonas, '📞 Tapt anrop — Jonas Berg svarte ikke.').waitFor()
  await leave(alone, 'Avslutt møtet')
  await message(ingrid, '📞 Tapt anrop').waitFor()
})

test('a call that the app can\'t join goes on on the workspace\'s own page, until its login ends', async ({ openApp }) => {
  const [ingrid, jonas] = people() as [Person, Person]
  const { page } = await openApp({ testPicture: true })
  await signIn(page, ingrid)
  await page.getByRole('list', { name: 'Samtaler' }).waitFor()
  const failToJoin = () =>
    fault({ path: '/join', method: 'POST', status: 503, body: { error: 'Møtet svarer ikke.' }, times: 1 })
  await failToJoin()
  await call(jonas, ingrid)
  await pickUp(page)

  const room = await meetingWindow(page, '/s/mote')
  await seesPictures(room, 1)
  await page.getByText('Samtale: Møtet svarer ikke.').waitFor()
  expect(await room.evaluate(() => 'zelto' in window)).toBe(false)

  // One meeting at a time, whichever comes first.
  await call(jonas, ingrid)
  await Promise.all([room.waitForEvent('close'), pickUp(page)])
  const next = await meetingWindow(page)
  await page.getByText('pågår i møtevinduet').waitFor()
  await failToJoin()
  await call(jonas, ingrid)
  await Promise.all([next.waitForEvent('close'), pickUp(page)])
  const last = await meetingWindow(page, '/s/mote')

  const devTools = await last.context().newCDPSession(last)
  await devTools.send('Network.clearBrowserCookies')
  await Promise.all([last.waitForEvent('close'), last.reload().catch(() => undefined)])
})

test('the next call closes the picker of the last one, and says when a device is unplugged', async ({ openApp }) => {
  const [ingrid, jonas] = people() as [Person, Person]
  const { page } = await openApp({ testPicture: true })
  await page.context().addInitScript(() => {
    const { mediaDevices: devices } = navigator
    const ask = devices?.getUserMedia.bind(devices)
    const tracks: MediaStreamTrack[] = []
    const unplug = (kind: string) => {
      devices.getUserMedia = () => Promise.reject(new DOMException('Requested device not found', 'NotFoundError'))
      const track = tracks.findLast(one => one.kind === kind)!
      track.stop()
      track.dispatchEvent(new Event('ended'))
    }
    if (!ask) return
    Object.assign(window, { unplug })
    devices.getUserMedia = async wanted => {
      const stream = await ask(wanted)
      tracks.push(...stream.getTracks())
      return stream
    }
  })
  await signIn(page, ingrid)
  await page.getByRole('list', { name: 'Samtaler' }).waitFor()
  await call(jonas, ingrid)
  await pickUp(page)
  const room = await meetingWindow(page)
  await seesPictures(room, 1)
  await press(room, 'Del skjerm')
  const picker = await meetingWindow(page, '/screen-picker/')
  await call(jonas, ingrid)
  await Promise.all([picker.waitForEvent('close'), pickUp(page)])

  await seesPictures(room, 1)
  for (const button of ['Demp', 'Slå på', 'Kamera av', 'Kamera på']) await press(room, button)
  await seesPictures(room, 1)
  expect(await room.getByText('kunne ikke startes.').isVisible()).toBe(false)
  for (const [kind, text] of [['audio', 'Mikrofonen kunne ikke startes.'], ['video', 'Kameraet kunne ikke startes.']]) {
    await room.evaluate(one => (window as unknown as { unplug: (kind: string) => void }).unplug(one!), kind)
    await room.getByText(text!).waitFor()
  }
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
