/*
 * Drives the message field of the running app with real keys, clicks, drags and devtools events,
 * from writing and sending to undo, drafts, files and redraws. Each test opens its own app, signs
 * in as the first person and opens a conversation before it touches the field. Failures of the
 * server are staged with fault, and the function it hands back ends them, so a save can fail first
 * and succeed later. The steps of a test build on each other: later ones look for messages, drafts
 * or files that earlier ones left behind.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { downloadsOf, fault, people, signIn, test } from './support/app.ts'
import { composer, message, openConversation, press, row, untilStill } from './support/page.ts'

/**
 * Gives the raw value, with trailing spaces and line breaks, so the comparisons below are exact.
 * It reads once; where a value arrives later, the call has to stand in expect.poll.
 */
const text = (page: Page) => composer(page).inputValue()

test('keys and buttons write, send and take back, one thing at a time', async ({ openApp }) => {
  const { page } = await openApp()
  await signIn(page, people()[0]!)
  await openConversation(page, 'Produksjon')

  await composer(page).pressSequentially('Hei @jona')
  await press(page, 'Nevn Jonas Berg')
  expect(await text(page)).toBe('Hei @jonas.berg@solbakken.example ')
  await page.keyboard.type('og alle')
  // Held, it makes more than one line.
  for (const key of ['Shift', 'Enter', 'Enter']) await page.keyboard.down(key)
  for (const key of ['Enter', 'Shift']) await page.keyboard.up(key)
  // Enter went down twice with no release between, which Playwright sends as a repeat. With Shift
  // held, each of the two adds a line break and neither sends.
  expect(await text(page)).toMatch(/og alle\n\n$/)
  await page.keyboard.type('sammen')
  const ime = await page.context().newCDPSession(page)
  // Begins a composition as an input method does, which keyboard calls can't. The "é" is in the
  // field but not yet settled.
  await ime.send('Input.imeSetComposition', { text: 'é', selectionStart: 1, selectionEnd: 1 })
  // The engine takes the composition and the keys in on different roads.
  await expect.poll(() => text(page)).toContain('sammené')
  // During a composition Enter belongs to the input method. If it sent the message, the field
  // would be empty and the next check would fail.
  await page.keyboard.press('Enter')
  expect(await text(page)).toContain('sammen')
  // This text comes without key events. The Enter after it is an ordinary one again and has to
  // send, which leaves the field empty.
  await ime.send('Input.insertText', { text: '!' })
  await page.keyboard.press('Enter')
  await message(page, 'Hei @Jonas Berg og alle').waitFor()
  expect(await text(page)).toBe('')

  // The mouse button stays down for 400 ms, and still just one block may come of it: two fences,
  // one that opens and one that closes.
  await page.getByRole('button', { name: 'Sett inn kodeblokk' }).click({ delay: 400 })
  expect((await text(page)).match(/```/g)).toHaveLength(2)
  await composer(page).fill('')

  await message(page, 'Hei @Jonas Berg').click({ button: 'right' })
  await page.getByRole('button', { name: 'Svar', exact: true }).click()
  await page.keyboard.type('Svaret')
  await message(page, 'Hei @Jonas Berg').click({ button: 'right' })
  // The order is the one in which Escape has to close them, the menu first and then the reply. If
  // one press closed both, the wait for the second would time out. The text written for the reply
  // outlives both.
  const layers = [page.getByRole('menu'), page.getByText('Svar til Ingrid Aune')]
  for (const layer of layers) {
    await layer.waitFor()
    await page.keyboard.press('Escape')
    await layer.waitFor({ state: 'detached' })
  }
  expect(await text(page)).toBe('Svaret')

  await composer(page).fill('')
  await page.keyboard.press('ArrowUp')
  await page.getByText('Redigerer melding').waitFor()
  await composer(page).fill('Endret tekst')
  // Without times the fault lasts until mend() is called. The failed save has to leave the changed
  // text in the field and the editing open, so that the same Enter works afterwards.
  const mend = await fault({ path: '/messages', status: 503 })
  await page.keyboard.press('Enter')
  await page.getByText('Kunne ikke lagre. Prøv igjen.').waitFor()
  expect(await text(page)).toBe('Endret tekst')
  await mend()
  await page.keyboard.press('Enter')
  await message(page, 'Endret tekst').getByText('endret').waitFor()
})

// One field serves three texts in turn here: a message that gets sent, a draft, and an older
// message being edited. Each keeps its own history, and the keys must not carry text from one into
// another.
test('Ctrl+Z brings back only what was written into this text', async ({ openApp }) => {
  const { page } = await openApp()
  const { keyboard } = page
  await signIn(page, people()[0]!)
  await openConversation(page, 'Fredagskake')
  // Goes two steps back and two forward, and the field then has to hold the expected text. After
  // sending that is the empty field, during editing the message, and after Escape the draft.
  const backAndForth = async (expected: string) => {
    for (const key of ['Control+z', 'Control+z', 'Control+Shift+z', 'Control+Shift+z']) await keyboard.press(key)
    expect(await text(page)).toBe(expected)
  }
  await composer(page).click()
  await keyboard.type('Kaka er klar')
  await keyboard.press('Enter')
  await message(page, 'Kaka er klar').waitFor()
  await backAndForth('')

  await keyboard.type('Ikke si det til noen')
  await message(page, 'Kaka er klar').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Rediger' }).click()
  await page.getByText('Redigerer melding').waitFor()
  await backAndForth('Kaka er klar')
  // Escape gives up the edit, so " nå" is lost and the draft from before the edit returns.
  await keyboard.type(' nå')
  await keyboard.press('Escape')
  await page.getByText('Redigerer melding').waitFor({ state: 'detached' })
  await backAndForth('Ikke si det til noen')

  await press(page, 'Jeg baker')
  await expect.poll(() => text(page)).toBe('Ikke si det til noen\nJeg baker på fredag: ')
  // The button put in a line break and a sentence opening together, and one step has to take back
  // both. One step forward restores them with the caret at the end, so "eplekake" lands after the
  // colon and space.
  await keyboard.press('Control+z')
  expect(await text(page)).toBe('Ikke si det til noen')
  await keyboard.press('Control+Shift+z')
  await keyboard.type('eplekake')
  expect(await text(page)).toBe('Ikke si det til noen\nJeg baker på fredag: eplekake')
})

test('a text that is being written stays with its conversation, also through a restart', async ({ openApp }) => {
  const first = await openApp()
  const { page } = first
  await signIn(page, people()[0]!)
  await openConversation(page, 'Produksjon')
  await composer(page).pressSequentially('Halvferdig tanke ')
  await openConversation(page, 'Drift')
  expect(await text(page)).toBe('')
  // Coming back to the window fetches the list anew.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await row(page, 'Produksjon').getByText('Utkast: Halvferdig tanke').waitFor()
  // The key that opens the conversation is still held when the field has the focus.
  await row(page, 'Produksjon').focus()
  await page.keyboard.down('Enter')
  await expect.poll(() => composer(page).evaluate(field => field === document.activeElement)).toBe(true)
  // This press arrives as a repeat, now in the field. It must neither send the draft nor add a
  // line to it.
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  expect(await text(page)).toBe('Halvferdig tanke ')

  // From here on saving a draft fails, and the app is closed before mend() is called. So " om
  // melet" and "Bare mellom oss" can come back only if the app kept them itself.
  const mend = await fault({ path: '/draft', status: 503 })
  await page.keyboard.type('om melet')
  await openConversation(page, 'Lønnssamtaler')
  await composer(page).pressSequentially('Bare mellom oss')
  await row(page, 'Lønnssamtaler').getByText('Utkast: Bare mellom oss').waitFor()
  await first.close()
  await mend()
  // The same profile brings the sign-in along, so no signIn follows.
  const again = await openApp({ profile: first.profile })
  await openConversation(again.page, 'Lønnssamtaler')
  await expect.poll(() => text(again.page)).toBe('Bare mellom oss')
  await openConversation(again.page, 'Produksjon')
  expect(await text(again.page)).toBe('Halvferdig tanke om melet')
  await again.page.keyboard.press('Enter')
  await message(again.page, 'Halvferdig tanke om melet').waitFor()
  await openConversation(again.page, 'Drift')
  // The list stands where "Drift" was found, and what was written in last is on top.
  await again.page.mouse.wheel(0, -100_000)
  // Sending uses the draft up: neither the row nor the reopened field may show it again.
  expect(await row(again.page, 'Produksjon').innerText()).not.toContain('Utkast')
  await openConversation(again.page, 'Produksjon')
  expect(await text(again.page)).toBe('')
})

test('files are dropped and pasted into the conversation, and nowhere else', async ({ openApp }) => {
  const app = await openApp()
  const { page, profile } = app
  await signIn(page, people()[0]!)
  await openConversation(page, 'Produksjon')
  const file = join(profile, 'oppskrift.txt')
  writeFileSync(file, 'Mel, vann og salt')
  const devtools = await page.context().newCDPSession(page)
  let files = [file]
  // Sends the named events in their order, at one fixed point of the window, with the paths that
  // files holds at that moment. Assigning files anew therefore changes the next drag, and separate
  // calls let the test look at the page in the middle of one.
  async function drag(...types: ('dragEnter' | 'dragOver' | 'drop')[]) {
    const data = { items: [], files, dragOperationsMask: 1 }
    for (const type of types) await devtools.send('Input.dispatchDragEvent', { type, x: 700, y: 300, data })
  }
  const waiting = page.getByRole('group', { name: /klar til sending/ })
  const veil = page.getByText('Slipp for å legge ved')

  await drag('dragEnter', 'dragOver')
  await veil.waitFor()
  await drag('drop')
  await veil.waitFor({ state: 'detached' })
  // Hands the focused element a paste event that holds a picture and, if given, a text in both
  // formats. An event made by script puts nothing into a field by itself, so what follows comes
  // from the app's own handling.
  const paste = (text?: string) => page.evaluate(text => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File(['bilde'], '', { type: 'image/png' }))
    if (text) for (const type of ['text/plain', 'text/html']) clipboardData.setData(type, text)
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.activeElement!.dispatchEvent(event)
  }, text)
  // A spreadsheet brings its cells as a picture, too; a picture may bring a text that says nothing.
  await paste('Mel 12 kg')
  await paste(' ')
  // The two are the dropped recipe and the picture that came with a blank text. The paste with
  // "Mel 12 kg" adds no file.
  await expect.poll(() => waiting.count()).toBe(2)
  // What is meant for Nuvra doesn't go to the colleagues.
  await page.keyboard.press('Control+Alt+h')
  const question = page.getByRole('textbox', { name: 'Skriv til Nuvra' })
  await expect.poll(() => question.evaluate(field => field === document.activeElement)).toBe(true)
  await paste()
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  // The picture pasted into the question must not have joined the two files, and ArrowUp there
  // must not have begun editing a message.
  expect([await waiting.count(), await page.getByText('Redigerer melding').count()]).toEqual([2, 0])
  await page.getByPlaceholder('2 filer · skriv en bildetekst…').fill('Til i morgen')
  await press(page, 'Send 2 filer')
  // A double click saves it once.
  await message(page, 'Til i morgen').getByRole('button', { name: 'Last ned oppskrift.txt' }).dblclick()

  files = [profile]
  await drag('dragEnter', 'dragOver', 'drop')
  await page.getByText('Mapper kan ikke lastes opp ennå.').waitFor()
  // However many files wait, the field is in sight.
  files = Array.from({ length: 40 }, (_, at) => join(profile, `${at}.txt`))
  for (const name of files) writeFileSync(name, name)
  await drag('dragEnter', 'dragOver', 'drop')
  await expect.poll(() => waiting.count()).toBe(40)
  const { y, height } = (await composer(page).boundingBox())!
  expect(y + height).toBeLessThan(await page.evaluate(() => innerHeight))

  // A browser opens a file that is dropped where nobody takes it. An unchanged address shows that
  // this didn't happen in the conversation that takes no files.
  const address = page.url()
  await openConversation(page, 'Lønnssamtaler')
  await drag('dragEnter', 'dragOver', 'drop')
  await composer(page).fill('Ingen filer her')
  expect([page.url(), await waiting.count(), await veil.count()]).toEqual([address, 0, 0])
  // Read at the very end, so a second copy that came late would be seen too.
  expect(readdirSync(downloadsOf(app))).toEqual(['oppskrift.txt'])
})

test('typing draws neither the list nor a message nor a chip again', async ({ openApp }) => {
  const { page } = await openApp()
  await signIn(page, people()[0]!)
  await openConversation(page, 'Drift')
  await page.getByRole('article').first().waitFor()
  await composer(page).fill('Til rydding: ')
  await page.getByRole('button', { name: 'Rydd opp' }).waitFor()
  // The list lives on the window of the page: the probe adds each name it is called with, and
  // drawn() brings a copy of the list into the test.
  await page.evaluate(() => {
    const drawn: string[] = []
    Object.assign(window, { drawn, __zeltoRenderProbe: (name: string) => drawn.push(name) })
  })
  const drawn = () => page.evaluate(() => (window as unknown as { drawn: string[] }).drawn)
  // The suggestions move the messages, and those that come near the view are drawn once the list has come to rest.
  await untilStill(async () => (await drawn()).length)
  const before = await drawn()
  await composer(page).pressSequentially('Femti tegn uten at noe annet enn feltet blir tegnet.')
  // Cuts off what was recorded before the typing. With 12 names before and 12 after, slice(12) is
  // empty; one more drawing would leave its name in the failure.
  expect((await drawn()).slice(before.length)).toEqual([])
})
