/*
 * Two people run the app side by side: one writes a post, the other is alerted to it and comments.
 * On the way the draft meets a double click, a change of section and a lost answer from the
 * server, and in the end there must be exactly one post. The text found on both sides ties the
 * steps together.
 */
import { expect } from 'vitest'
import { fault, people, signIn, test } from './support/app.ts'
import { clickTwice, composer, press } from './support/page.ts'

test('news are written once whatever happens meanwhile, and a colleague is led to them', async ({ openApp }) => {
  const [ingrid, jonas] = people()
  const [one, two] = await Promise.all([openApp(), openApp()])
  await Promise.all([signIn(one.page, ingrid!), signIn(two.page, jonas!)])
  // The first look at an account tells nothing.
  await two.page.waitForFunction(() => document.title.startsWith('('))

  const { page } = one
  const openNews = () => page.getByRole('tab', { name: /^Zuriruruz/ }).click()
  // The time makes the text unique, so filters on it find this post and no other.
  const text = `Ovnen er varm ${Date.now()}`
  await openNews()
  await press(page, 'Nytt innlegg')
  await press(page, 'Solbakken Bakeri')
  await page.getByRole('textbox', { name: 'Innlegget' }).fill(text)
  await page.getByRole('textbox', { name: 'Legg til emneknagg' }).fill('Ferskt')
  await press(page, 'Lag avstemning')
  await press(page, 'Nytt alternativ')
  const option = (place: number) => page.getByRole('textbox', { name: `Svaralternativ ${place}` })
  // `entries` counts from 0 and the fields from 1, so "Ja" goes into `Svaralternativ 1` and "Vet
  // ikke" into 3.
  for (const [at, answer] of ['Ja', 'Nei', 'Vet ikke'].entries()) await option(at + 1).fill(answer)
  // A double click removes one answer, not also the one that moves up.
  await clickTwice(page.getByRole('button', { name: 'Fjern alternativ 1' }), page.locator('[aria-label="Svaralternativ 1"][value="Nei"]'))
  // With one removal, "Nei" is first and "Vet ikke" second. With two, "Vet ikke" would have moved
  // to the first place.
  expect(await option(2).inputValue()).toBe('Vet ikke')
  await press(page, 'Fjern avstemningen')
  // A look at another section, and back to what was being written.
  await page.getByRole('tab', { name: 'Kalender' }).click()
  await page.getByRole('button', { name: 'Måned' }).waitFor()
  await openNews()
  expect(await page.getByRole('textbox', { name: 'Innlegget' }).inputValue()).toBe(text)

  // The server stores it, and its answer is lost.
  await fault({ path: '/api/company-feed/posts', method: 'POST', cut: true, times: 1 })
  // The fault is in place before this press. The author must still end up at the finished post,
  // although the first answer never came.
  await press(page, 'Publiser')
  await page.getByText('Ingen kommentarer ennå. Si noe fint.').waitFor()

  await two.page.getByRole('alert').filter({ hasText: text }).click()
  await two.page.getByRole('article').filter({ hasText: text }).last().waitFor()
  await composer(two.page).fill('Kommer straks!')
  await composer(two.page).press('Enter')
  await two.page.getByRole('region', { name: 'Kommentarer' }).getByText('Kommer straks!').waitFor()

  await page.keyboard.press('Escape')
  // The author's list is refreshed before the colleague's comment is looked for on the post.
  await press(page, 'Oppdater')
  const post = page.getByRole('article').filter({ hasText: text })
  await press(post, 'Vis 1 kommentar')
  await page.getByRole('region', { name: 'Kommentarer' }).getByText('Kommer straks!').waitFor()
  await press(page, 'Tilbake')
  // Had the lost answer led to a second stored post, two articles would carry this text.
  expect(await post.count()).toBe(1)
})
