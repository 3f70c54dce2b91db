/*
 * Drives the message list of a conversation with a real wheel, mouse and keyboard: reading far
 * back, copying a long stretch, unread messages between two people, and attachments. The checks on
 * scrolling share one method: the wheel comes to rest, the key and offset of a visible row are
 * noted, something is added to the list, and the same row is measured again. Rows far from the
 * view aren't in the page, so positions are compared by the key in data-row and not by the order
 * of elements.
 */
import { expect } from 'vitest'
import type { Locator, Page } from 'playwright-core'
import { people, signIn, test } from './support/app.ts'
import { composer, holdBack, message, openConversation, press, pressBeside, untilStill, write } from './support/page.ts'

const list = (page: Page) => page.getByRole('region', { name: 'Meldinger' })

/** Where the first whole message of the view stands, once the wheel has come to rest. */
async function reading(page: Page) {
  await untilStill(() => list(page).evaluate(view => view.scrollTop))
  return list(page).evaluate(view => {
    const { top } = view.getBoundingClientRect()
    // Rows that aren't messages have other keys and are left out.
    const rows = [...view.querySelectorAll<HTMLElement>('[data-row^="m-"]')]
    // A row that the upper edge cuts through is passed over, for its top lies above that of the
    // view.
    const row = rows.find(one => one.getBoundingClientRect().top >= top)
    return { key: row?.dataset['row'] ?? '', top: (row?.getBoundingClientRect().top ?? 0) - top }
  })
}

/**
 * Measures like reading does, from the top of the view, so the two results can be subtracted. A
 * row that has left the page gives NaN, which passes no comparison, so the check fails instead of
 * taking it for zero.
 */
const topOf = (page: Page, key: string) =>
  list(page).evaluate(
    (view, row) =>
      (view.querySelector(`[data-row="${row}"]`)?.getBoundingClientRect().top ?? Number.NaN)
      - view.getBoundingClientRect().top,
    key,
  )

test('years of messages can be read back without a jump, and one press leads to the newest', async ({ openApp }) => {
  const [ingrid] = people()
  const { page } = await openApp()
  await signIn(page, ingrid!)
  await openConversation(page, 'Drift')
  // The last message row in the page is the newest one only while the list stands at its end. Read
  // here and again after the press on the button, it tells whether the list came all the way back.
  const newestKey = () => list(page).locator('[data-row^="m-"]').last().getAttribute('data-row')
  const newest = await newestKey()

  await list(page).hover()
  const measure = (side: 'scrollTop' | 'scrollHeight') => list(page).evaluate((view, name) => view[name], side)
  for (let round = 0; round < 3; round += 1) {
    // The older messages come only once the person has found something to read.
    const older = await holdBack(page, /\/messages\?.*before_seq/)
    // Both have to hold: a request for older messages is waiting, and the view is within 150
    // pixels of the top. The row noted next then stands right below where the older ones go in.
    while (!older.held.length || (await measure('scrollTop')) > 150) await page.mouse.wheel(0, -400)
    const { key, top } = await reading(page)
    const height = await measure('scrollHeight')
    await older.letGo()
    // Growth of more than 1000 pixels shows that the older messages are laid out. Measured sooner,
    // the row would stand still because nothing had happened yet.
    await expect.poll(() => measure('scrollHeight'), { timeout: 10_000 }).toBeGreaterThan(height + 1000)
    // A row that stood 40 pixels below the edge may now stand at 39 to 41, which leaves room for
    // rounding.
    expect(Math.abs((await topOf(page, key)) - top)).toBeLessThanOrEqual(1)
  }

  await press(page, 'Til bunnen')
  await expect.poll(newestKey).toBe(newest)
  // Zero at the very end. scrollTop can be a fraction while the two heights are whole numbers, so
  // the checks allow almost two pixels.
  const fromEnd = () => list(page).evaluate(view => view.scrollHeight - view.clientHeight - view.scrollTop)
  await expect.poll(fromEnd).toBeLessThan(2)

  // My own message shows at once, wherever I was reading.
  await list(page).hover()
  await page.mouse.wheel(0, -3000)
  // Without this wait the message could be written before the wheel takes effect, and the last
  // check would prove nothing.
  await expect.poll(fromEnd).toBeGreaterThan(1000)
  await write(page, 'Enig i det der oppe')
  await message(page, 'Enig i det der oppe').waitFor()
  await expect.poll(fromEnd).toBeLessThan(2)
})

test('a long stretch of messages is copied whole, from a click to a click with Shift', async ({ openApp }) => {
  const [ingrid] = people()
  const { page } = await openApp()
  await signIn(page, ingrid!)
  await openConversation(page, 'Drift')
  const words = list(page).locator('[data-row^="m-"]').getByText(/\w[.?!]/)
  // The key m-1200 gives the number 1200, so two rows can be compared even when they aren't in the
  // page together.
  const placeOf = (text: Locator) => text.evaluate(one => Number(one.closest('[data-row]')!.getAttribute('data-row')!.slice(2)))
  await write(page, 'Hit skal det kopieres.')
  await list(page).getByText('Hit skal det kopieres.').click()
  const newest = await placeOf(words.last())
  await list(page).hover()
  // With the newest at 2000, the wheel goes on until the first row in the page is below 1550. By
  // then the row that was clicked first is far outside the view.
  await expect.poll(async () => {
    await page.mouse.wheel(0, -3000)
    return placeOf(words.first())
  }, { interval: 20 }).toBeLessThan(newest - 450)
  // Called for its wait alone. While the list still moves, the first row could change between
  // reading its number and clicking it.
  await reading(page)
  const oldest = await placeOf(words.first())
  await words.first().click({ modifiers: ['Shift'] })
  await page.keyboard.press('Control+c')

  await composer(page).focus()
  await page.keyboard.press('Control+v')
  const lines = async () => (await composer(page).inputValue()).split('\n').length
  // A message takes at least one line: from 1500 to 2000 there have to be more than 500. A copy of
  // just the rows in the page would fall far short.
  await expect.poll(lines).toBeGreaterThan(newest - oldest)
})

test('a thread opens at the first unread message, and its messages can be answered and changed', async ({ openApp }) => {
  const [ingrid, jonas] = people()
  const [{ page }, { page: his }] = await Promise.all([openApp(), openApp()])
  await Promise.all([signIn(page, ingrid!), signIn(his, jonas!)])
  await openConversation(page, 'Produksjon')
  // With another conversation open, what Jonas writes in the first one stays unread.
  await openConversation(page, 'Fredagskake')
  await openConversation(his, 'Produksjon')
  // Marks the messages of this run, so that earlier ones with the same words aren't found.
  const now = Date.now()
  for (let count = 0; count < 9; count += 1) await write(his, `Nr. ${count} ${now}`)
  await write(his, `Se **her**, @${ingrid!.email}: <b>ikke fet</b> 2*3*4 ${now}`)
  await expect.poll(() => message(his, String(now)).count()).toBeGreaterThan(8)

  await openConversation(page, 'Produksjon')
  await expect.poll(async () => {
    const [line, view] = await Promise.all([page.getByText('Uleste meldinger', { exact: true }).boundingBox(), list(page).boundingBox()])
    // The line has to stand 35 to 45 percent down the view, as one decimal allows a difference
    // below 0.05. While either box is missing, -1 keeps the poll going.
    return line && view ? (line.y - view.y) / view.height : -1
  }).toBeCloseTo(0.4, 1)
  const last = message(page, `2*3*4 ${now}`)
  await last.getByText('@Ingrid Aune').waitFor()
  // One bold text and no more: the asterisks in 2*3*4 have to stay as they are.
  expect(await last.locator('strong').allInnerTexts()).toEqual(['her'])
  expect(await last.innerText()).toContain('<b>ikke fet</b>')
  // Only the first of several shows who writes, and each tells it.
  expect(await last.ariaSnapshot()).toContain(`${jonas!.name}: `)

  // What is being read stays where it is while others write.
  const scrollTop = () => list(page).evaluate(view => view.scrollTop)
  const before = await scrollTop()
  await list(page).hover()
  await page.mouse.wheel(0, -600)
  await expect.poll(scrollTop).toBeLessThan(before)
  const { key, top } = await reading(page)
  await write(his, `Og én til ${now}`)
  await page.getByRole('button', { name: 'Til bunnen' }).getByText('1').waitFor()
  expect(Math.abs((await topOf(page, key)) - top)).toBeLessThanOrEqual(1)

  // Only what is near the view stands in the page.
  await press(page, 'Til bunnen')
  await pressBeside(last, 'Reager med tommel opp')
  await message(his, `2*3*4 ${now}`).getByRole('button', { name: '👍 1' }).waitFor()
  await pressBeside(last, 'Svar på meldingen')
  await write(page, `Svar ${now}`)
  const answer = message(his, `Svar ${now}`)
  await answer.getByRole('button', { name: 'Gå til meldingen det svares på' }).waitFor()

  const mine = message(page, `Svar ${now}`)
  await mine.waitFor()
  // Without a mouse: to the message, past its quote to the buttons beside it, and back from their menu.
  await list(page).focus()
  for (const key of ['ArrowUp', 'Tab', 'Tab', 'Tab', 'Tab', 'Enter']) await page.keyboard.press(key)
  await page.getByRole('menu', { name: 'Valg for din melding' }).waitFor()
  // The last entry asks first, and the menu that led to the question is gone.
  for (const key of ['ArrowUp', 'Enter']) await page.keyboard.press(key)
  await page.getByRole('dialog', { name: 'Slette meldingen?' }).waitFor()
  await page.keyboard.press('Escape')
  // The menu entry that opened the question no longer exists, so the focus has to go back to the
  // message itself.
  await expect.poll(() => mine.evaluate(row => row === document.activeElement)).toBe(true)

  await mine.click({ button: 'right' })
  await page.getByRole('menu', { name: 'Valg for din melding' }).getByRole('button', { name: 'Slett' }).click()
  await page.getByRole('dialog', { name: 'Slette meldingen?' }).getByRole('button', { name: 'Slett' }).click()
  await message(his, 'Meldingen er slettet').last().waitFor()
})

test('pictures, recordings and places are sent, opened and played under the app\'s own policy', async ({ openApp }) => {
  const [ingrid] = people()
  const { page } = await openApp()
  await signIn(page, ingrid!)
  await openConversation(page, 'Fakturaer')
  const name = `fil-${Date.now()}`
  // Dropped, as from a folder.
  await composer(page).evaluate(async (field, [file, sound]) => {
    const picture = new OffscreenCanvas(300, 500)
    picture.getContext('2d')!.fillRect(0, 0, 300, 500)
    const data = new DataTransfer()
    data.items.add(new File([await picture.convertToBlob()], `${file}.png`, { type: 'image/png' }))
    data.items.add(new File([new Uint8Array(sound)], `${file}.wav`, { type: 'audio/wav' }))
    for (const event of ['dragenter', 'dragover', 'drop']) {
      field.dispatchEvent(new DragEvent(event, { dataTransfer: data, bubbles: true, cancelable: true }))
    }
  }, [name, [...silence(3)]] as const)
  await page.getByRole('group', { name: `${name}.wav` }).waitFor()
  await write(page, 'Fra i går')

  const image = page.getByRole('button', { name: `${name}.png`, exact: true })
  await image.waitFor()
  // The room that the server keeps for it is that of the picture itself.
  expect(await image.boundingBox()).toMatchObject({ width: 192, height: 320 })
  await image.click()
  const viewer = page.getByRole('dialog', { name: 'Bilde' })
  // naturalWidth is 0 until the picture has loaded, so it is polled.
  await expect.poll(() => viewer.getByRole('img').evaluate(one => (one as HTMLImageElement).naturalWidth)).toBe(300)
  await page.keyboard.press('Escape')
  await viewer.waitFor({ state: 'detached' })

  await press(page, 'Spill av talemeldingen')
  // The sound lasts three seconds, so the clock passes 0:02 while it is still playing.
  await page.getByText('0:02 · spiller').waitFor()

  const engine = await page.context().newCDPSession(page)
  // Has to be set before the position is asked for below.
  await engine.send('Emulation.setGeolocationOverride', { latitude: 62.4722, longitude: 6.1549, accuracy: 50 })
  for (const name of ['Legg ved filer', 'Lokasjon', 'Send nåværende posisjon']) await press(page, name)
  await page.getByRole('button', { name: 'Delt posisjon, 62.4722° N, 6.1549° Ø' }).waitFor()
})

/** A recording in the simplest format there is: 8,000 bytes for each second. */
function silence(seconds: number): Buffer {
  const rate = 8000
  const header = Buffer.alloc(44)
  header.write('RIFF')
  // The size leaves out the first eight bytes: three seconds give 36 + 24000 = 24036, in a file of
  // 24044.
  header.writeUInt32LE(36 + rate * seconds, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(rate, 24)
  header.writeUInt32LE(rate, 28)
  header.writeUInt16LE(1, 32)
  header.writeUInt16LE(8, 34)
  header.write('data', 36)
  header.writeUInt32LE(rate * seconds, 40)
  // Samples of eight bits are unsigned, so silence is the middle value 128 and not 0.
  return Buffer.concat([header, Buffer.alloc(rate * seconds, 128)])
}
