/*
 * Takes documents through their life in the app, with real files written to the profile and chosen
 * from there. The first test goes from a card in a message to uploading, moving, trashing, undoing
 * and renaming, each step working on what the one before left. The second sends a large file over
 * a connection that is cut and compares what the server stored.
 */
import { randomBytes } from 'node:crypto'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { LENT_FILE } from '../common/bridge.ts'
import { fault, people, signIn, test } from './support/app.ts'
import { chooseOnDisk, clickTwice, message, openConversation, press } from './support/page.ts'

/** Has a script, as any PDF from outside may. */
const askingPdf = `%PDF-1.7
1 0 obj<</Type/Catalog/Pages 2 0 R/OpenAction<</S/JavaScript/JS(app.response\\("Passord?"\\))>>>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]>>endobj
trailer<</Root 1 0 R>>
%%EOF`

test('a document is opened from its card, and others are brought, moved, trashed and got back', async ({ openApp }) => {
  const { page, profile } = await openApp()
  await signIn(page, people()[0]!)
  // The name has to match exactly, and a chosen document is called "Valgt, …". So the plain name
  // finds a document only while it isn't chosen.
  const file = (name: string) => page.getByRole('button', { name, exact: true })

  await openConversation(page, 'Drift')
  await press(message(page, 'Her er den nye leieavtalen.'), 'Åpne Leieavtale Storgata 4.pdf')
  await page.locator('iframe[aria-label="Leieavtale Storgata 4.pdf"]').waitFor()
  await press(page, /^Vis v1 av/)
  await page.getByText('Du ser v1 · Leieavtale Storgata 4.pdf').waitFor()
  await press(page, 'Tilbake')

  await file('Butikk').click()
  // A list across rooms gives way to the room that gets the folder.
  await file('Nylige').click()
  await page.keyboard.press('Control+Shift+N')
  await page.getByRole('textbox', { name: 'Navn' }).fill('Vakter')
  await page.keyboard.press('Enter')
  await file('Åpne mappen Vakter').waitFor()

  const names = ['Uke 1.txt', 'Uke 2.txt', 'Uke 3.txt', 'Spør.pdf']
  for (const name of names) writeFileSync(join(profile, name), name.endsWith('.pdf') ? askingPdf : name)
  // The wait begins before the press, or the chooser could open with nobody listening. The same
  // holds for the second test.
  const chooser = page.waitForEvent('filechooser')
  await press(page, 'Last opp')
  await (await chooser).setFiles(names.map(name => join(profile, name)))
  await page.getByText('4 av 4').waitFor()
  const questions: string[] = []
  // Once there is a listener, it has to close each dialog, or the page would stand still. The
  // messages are kept, and the list must still be empty at the end: the script in the PDF may not
  // ask anything.
  page.on('dialog', dialog => {
    questions.push(dialog.message())
    void dialog.dismiss()
  })
  await file('Spør.pdf').click()
  await page.locator('iframe[aria-label="Spør.pdf"]').waitFor()

  // With the pointer into the folder, with keys into the trash and back.
  await file('Uke 1.txt').dragTo(file('Åpne mappen Vakter'))
  await page.getByText('Ett dokument flyttet').waitFor()
  await file('Uke 2.txt').click()
  // The modifier adds this document to the one chosen before, so the keys below trash both.
  await file('Uke 3.txt').click({ modifiers: ['ControlOrMeta'] })
  await page.keyboard.press('Control+Backspace')
  await page.getByText('2 dokumenter lagt i papirkurven').waitFor()
  expect(await file('Uke 2.txt').count()).toBe(0)
  await press(page, 'Angre')
  await file('Uke 2.txt').click()
  // With one document chosen, Enter asks for its new name instead of opening it.
  await page.keyboard.press('Enter')
  await page.getByRole('textbox', { name: 'Nytt navn' }).fill('Påsken.txt')
  await page.keyboard.press('Enter')
  await file('Valgt, Påsken.txt').waitFor()
  // The document that now lies there is neither chosen nor opened.
  await clickTwice(file('Åpne mappen Vakter'), file('Uke 1.txt'))
  // Finding the document by its plain name shows that the pair of clicks on the folder didn't
  // choose it. A pair on the document itself does open it, and "Tilbake" is there as proof.
  await clickTwice(file('Uke 1.txt'), file('Valgt, Uke 1.txt'))
  await page.getByRole('button', { name: 'Tilbake', exact: true }).waitFor()
  expect(questions).toEqual([])
})

test('a large file comes from the disk as it is, also over a line that breaks', async ({ openApp, workspace }) => {
  const { page, profile } = await openApp()
  await signIn(page, people()[0]!)
  await page.getByRole('tab', { name: 'Filer' }).click()
  const path = join(profile, 'Grøt på søndag.bin')
  // 30 * 2 ** 20 is 31,457,280 bytes. Random content can't be confused with another stored body.
  const bytes = randomBytes(30 * 2 ** 20)
  writeFileSync(path, bytes)

  // One PUT is cut off and the following ones get through, so the upload has to recover without
  // help from the test.
  await fault({ path: '/drive/uploads/', method: 'PUT', cut: true, times: 1 })
  const chooser = page.waitForEvent('filechooser')
  await press(page, 'Last opp')
  const readByDesktop = page.waitForRequest(request => LENT_FILE in request.headers())
  await chooseOnDisk(await chooser, [path])
  await readByDesktop
  await page.getByRole('button', { name: 'Grøt på søndag.bin', exact: true }).waitFor()
  const stored = join(workspace, 'bodies')
  // Looks through the stored bodies by content, since the test doesn't know their names. equals
  // compares all bytes, so a part lost or sent twice around the break would be noticed.
  expect(readdirSync(stored).some(name => readFileSync(join(stored, name)).equals(bytes))).toBe(true)
})
