import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { people, signIn, test } from './support/app.ts'
import { message, openConversation, write } from './support/page.ts'

const TITLE = 'Lønnssamtaler'

test('a secure conversation survives a crash on both sides, and leaves no word behind', async ({ openApp, workspace }) => {
  const [ingrid, jonas] = people()
  const [first, second] = await Promise.all([openApp(), openApp()])
  await Promise.all([signIn(first.page, ingrid!), signIn(second.page, jonas!)])
  await Promise.all([openConversation(first.page, TITLE), openConversation(second.page, TITLE)])
  await write(first.page, 'Kråkebolle én')
  await message(second.page, 'Kråkebolle én').waitFor()
  await write(second.page, 'Kråkebolle to')
  await message(first.page, 'Kråkebolle to').waitFor()

  await Promise.all([first.close('SIGKILL'), second.close('SIGKILL')])
  const [again, other] = await Promise.all([openApp({ profile: first.profile }), openApp({ profile: second.profile })])
  await Promise.all([openConversation(again.page, TITLE), openConversation(other.page, TITLE)])
  await write(again.page, 'Kråkebolle tre')
  for (const { page } of [again, other]) {
    for (const number of ['én', 'to', 'tre']) await message(page, `Kråkebolle ${number}`).waitFor()
  }

  await Promise.all([again.close(), other.close()])
  const folders = [first.profile, second.profile, workspace]
  const files = folders.flatMap(folder =>
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter(entry => entry.isFile())
      .map(entry => join(entry.parentPath, entry.name)),
  )
  const words = [Buffer.from('Kråkebolle'), Buffer.from('Kråkebolle', 'latin1'), Buffer.from('Kråkebolle', 'utf16le')]
  const telling = files.filter(file => words.some(word => readFileSync(file).includes(word)))
  expect(telling).toEqual([])
})
