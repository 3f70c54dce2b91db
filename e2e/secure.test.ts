/*
 * Two people write in a secure conversation, both apps are killed and started again on the same
 * profiles, and the talk goes on. One then signs out with a half-written message in the field. At
 * the end the profiles and the server's data folder are searched byte by byte for the words, and
 * the first profile for the password too.
 */
import { existsSync, readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { people, signIn, test } from './support/app.ts'
import { composer, message, openConversation, press, write } from './support/page.ts'

const TITLE = 'Lønnssamtaler'

test('a secure conversation survives a crash on both sides and leaves no word behind, nor does who signs out', async ({ openApp, workspace }) => {
  const [ingrid, jonas] = people()
  const [first, second] = await Promise.all([openApp(), openApp()])
  await Promise.all([signIn(first.page, ingrid!), signIn(second.page, jonas!)])
  await Promise.all([openConversation(first.page, TITLE), openConversation(second.page, TITLE)])
  await write(first.page, 'Kråkebolle én')
  await message(second.page, 'Kråkebolle én').waitFor()
  await write(second.page, 'Kråkebolle to')
  await message(first.page, 'Kråkebolle to').waitFor()

  // SIGKILL can't be caught, so nothing can be saved on the way out. What the next start shows was
  // stored before.
  await Promise.all([first.close('SIGKILL'), second.close('SIGKILL')])
  // Nobody signs in again: the session has to come back from the profile as well.
  const [again, other] = await Promise.all([openApp({ profile: first.profile }), openApp({ profile: second.profile })])
  await Promise.all([openConversation(again.page, TITLE), openConversation(other.page, TITLE)])
  await write(again.page, 'Kråkebolle tre')
  for (const { page } of [again, other]) {
    for (const number of ['én', 'to', 'tre']) await message(page, `Kråkebolle ${number}`).waitFor()
  }

  // Slow enough for the engine to notice, and never sent.
  await composer(again.page).pressSequentially('Kråkebolle fire', { delay: 100 })
  await press(again.page, /konto og innstillinger/)
  await press(again.page, 'Logg ut')
  // Both buttons are called `Logg ut`; looking within the dialog picks the one that confirms.
  await press(again.page.getByRole('dialog', { name: 'Logge ut?' }), 'Logg ut')
  await again.page.getByRole('heading', { name: 'Logg inn.' }).waitFor()
  // Polled, because clearing up may go on after the sign-in page is shown.
  await expect.poll(() => filesWith(ingrid!.email, again.profile)).toEqual([])

  await Promise.all([again.close(), other.close()])
  // This one word is part of all four texts, the unsent one included. The apps are closed first,
  // so nothing is still being written to the profiles.
  expect(filesWith('Kråkebolle', first.profile, second.profile, workspace)).toEqual([])
  expect(filesWith(ingrid!.password, first.profile)).toEqual([])
})

function filesWith(word: string, ...folders: string[]): string[] {
  // The same word has different bytes in each encoding: "å" is C3 A5 in UTF-8, E5 in Latin-1 and
  // E5 00 in UTF-16LE. Searching for one spelling would miss the others.
  const spellings = (['utf8', 'latin1', 'utf16le'] as const).map(encoding => Buffer.from(word, encoding))
  return folders
    .flatMap(folder => readdirSync(folder, { recursive: true, withFileTypes: true }))
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
    .filter(file => {
      // The engine may have removed it meanwhile.
      const bytes = existsSync(file) ? readFileSync(file) : Buffer.alloc(0)
      return spellings.some(spelling => bytes.includes(spelling))
    })
}
