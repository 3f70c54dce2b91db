/*
 * Checks what belongs to a device and what follows the person. The first test changes settings,
 * then compares the same profile after a restart with a fresh one signed in as the same person.
 * The second compares safety numbers between two people, makes a backup, restores it on a new
 * device and revokes the old one. Each step builds on the state that the one before has left in
 * the app or the workspace.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { people, signIn, test } from './support/app.ts'
import { conversations, message, press, search, write } from './support/page.ts'

/**
 * A plain string matches any part of the name, regardless of case, so a short piece such as
 * "Klokke" is enough here and in `toggle`.
 */
const radio = (page: Page, name: string) => page.getByRole('radio', { name })
const toggle = (page: Page, name: string) => page.getByRole('switch', { name })

async function openSecure(page: Page) {
  await search(page).fill('Lønnssamtaler')
  await press(page, /^Lønnssamtaler/)
}

async function openSettings(page: Page, section: string) {
  const settings = page.getByRole('dialog', { name: 'Innstillinger' })
  // The dialog may be open already, as after `Varselinnstillinger` or an earlier section; then
  // only the section is changed. Otherwise the list of conversations has to be there before the
  // shortcut is pressed.
  if (!(await settings.isVisible())) {
    await conversations(page).waitFor()
    await page.keyboard.press('Control+,')
  }
  await settings.getByRole('button', { name: section, exact: true }).click()
}

test('settings are found again after a restart, and those of the person on another device', async ({ openApp }) => {
  const silje = people()[4]!
  const app = await openApp()
  const { page } = app
  await signIn(page, silje)
  await conversations(page).waitFor()
  // A machine without a page of its own for notifications shows ours.
  await press(page, 'Varselinnstillinger')
  await page.getByRole('heading', { name: 'Varsler og lyd' }).waitFor()
  await openSettings(page, 'Utseende')
  await radio(page, 'Utseende: Mørk').click()
  await press(page, 'Større')
  await page.getByText('110 %', { exact: true }).waitFor()

  // All three are written into one record, each before the other has been saved.
  await openSettings(page, 'Varsler og lyd')
  // Nothing waits for this to be saved before the next setting is changed; that overlap is what is
  // being tested.
  await radio(page, 'Klokke').click()
  await openSettings(page, 'Chat og skriving')
  await toggle(page, 'Enter sender').click()
  await openSettings(page, 'Nuvra')
  await toggle(page, 'Nuvra kan lese').click()
  await openSettings(page, 'Profil')
  await press(page, 'Min profil')
  await press(page, 'Rediger')
  await page.getByRole('textbox', { name: 'Nettside' }).fill('solbakken.example/silje')
  await press(page, 'Lagre profilen')
  // The link appears in place of the form, which is the sign to go on; the app is closed right
  // after.
  await page.getByRole('link', { name: 'Nettside: solbakken.example/silje' }).waitFor()

  await app.close()
  // `again` has the old profile and needs no sign-in. `other` gets an empty one, so whatever it
  // knows must come from the server.
  const [again, other] = await Promise.all([openApp({ profile: app.profile }), openApp()])
  await signIn(other.page, silje)
  // Appearance and zoom stay with the device: "Mørk" and 110 % on the first, the defaults on the
  // other. The sound and the two switches below must be the same on both.
  for (const [device, appearance, zoom] of [[again.page, 'Mørk', '110 %'], [other.page, 'Følg systemet', '100 %']] as const) {
    await openSettings(device, 'Utseende')
    await expect.poll(() => radio(device, `Utseende: ${appearance}`).isChecked()).toBe(true)
    await device.getByText(zoom, { exact: true }).first().waitFor()
    await openSettings(device, 'Varsler og lyd')
    await expect.poll(() => radio(device, 'Klokke').isChecked()).toBe(true)
    await openSettings(device, 'Chat og skriving')
    // One click earlier turned this off, so the setting starts as on; the Nuvra switch goes the
    // other way.
    await expect.poll(() => toggle(device, 'Enter sender').isChecked()).toBe(false)
    await openSettings(device, 'Nuvra')
    await expect.poll(() => toggle(device, 'Nuvra kan lese').isChecked()).toBe(true)
  }
  await openSettings(other.page, 'Profil')
  await press(other.page, 'Min profil')
  await other.page.getByRole('link', { name: 'Nettside: solbakken.example/silje' }).waitFor()
})

test('two people see the same safety number, and a new device takes over keys and texts', async ({ openApp }) => {
  const [silje, hanne] = [people()[4]!, people()[6]!]
  const [hers, theirs] = await Promise.all([openApp(), openApp()])
  await Promise.all([signIn(hers.page, hanne), signIn(theirs.page, silje)])
  // Each app looks up the other app's person, so both end up at the number for the same pair.
  for (const [{ page }, colleague] of [[hers, silje], [theirs, hanne]] as const) {
    await search(page).fill(colleague.name)
    // Enter takes what the search has found, so the colleague must be listed before it is pressed.
    await page.getByRole('region', { name: 'KOLLEGAER' }).getByText(colleague.name).waitFor()
    await page.keyboard.press('Enter')
    await press(page, `${colleague.name} — samtaledetaljer`)
    await press(page, /^Sikkerhetsnummer/)
    await page.getByRole('img', { name: 'QR-kode med sikkerhetsnummeret' }).waitFor()
  }
  const number = await theirs.page.getByLabel(/^Sikkerhetsnummer \d/).innerText()
  const field = hers.page.getByRole('textbox', { name: 'Nummeret den andre leser opp' })
  await field.fill(number)
  await hers.page.getByText('✓ Nummerene er like.').waitFor()
  // One digit too many must be enough to fail, even though everything before it is right.
  await field.fill(`${number}1`)
  await hers.page.getByText('✗ Nummerene er ikke like.').waitFor()
  await theirs.close()
  await hers.page.keyboard.press('Escape')
  await hers.page.keyboard.press('Escape')

  // Written before the backup is made, so that finding it on the new device proves the history
  // came along and not just the keys.
  const text = `Bare på denne enheten ${Date.now()}`
  await openSecure(hers.page)
  await write(hers.page, text)
  await message(hers.page, text).waitFor()
  await openSettings(hers.page, 'Sikkerhet og enheter')
  await press(hers.page, 'Lag sikkerhetskopi')
  await hers.page.getByLabel('Passordfrase', { exact: true }).fill('måne over fjorden')
  await hers.page.getByLabel('Gjenta passordfrasen').fill('måne over fjorden')
  await hers.page.getByRole('checkbox', { name: /^Jeg forstår/ }).check()
  await press(hers.page, 'Lagre sikkerhetskopi')
  await hers.page.getByText('Sikkerhetskopi 1 er lagret.').waitFor()
  await hers.close()

  // Without a profile given, the app starts in a new folder and is a new device to the workspace.
  const { page } = await openApp()
  await signIn(page, hanne)
  await openSettings(page, 'Sikkerhet og enheter')
  // It may be the only copy of what the other device had.
  await press(page, 'Oppdater sikkerhetskopi')
  // The button is only waited for and never pressed: the copy must stay as it is, since it is
  // restored next.
  await page.getByRole('button', { name: 'Bekreft: erstatt kopien fra den andre enheten' }).waitFor()
  await press(page, 'Gjenopprett fra sikkerhetskopi')
  const passphrase = page.getByLabel('Passordfrase', { exact: true })
  // One letter differs, "a" for "å", and that must be refused with a message that leaves room for
  // another try.
  await passphrase.fill('mane over fjorden')
  await press(page, 'Gjenopprett')
  await page.getByText('Feil passordfrase — sikkerhetskopien lot seg ikke åpne.').waitFor()
  // The same phrase with "å" written as "a" and a combining ring, 18 code points where the
  // composed form has 17. Some keyboards and systems enter it so, and it has to open the copy all
  // the same.
  await passphrase.fill('måne over fjorden'.normalize('NFD'))
  await press(page, 'Gjenopprett')
  await page.getByText('Nøklene og historikken er gjenopprettet på denne enheten.').waitFor()

  // What this machine was before stands in the directory still, and would read along.
  await page.keyboard.press('Escape')
  await openSecure(page)
  await message(page, text).waitFor()
  await write(page, 'Fra den nye')
  await page.getByText('Hanne Dahl bruker en ny enhet (Linux · Zelto Chat).').waitFor()

  await openSettings(page, 'Sikkerhet og enheter')
  const revoke = page.getByRole('button', { name: /^Trekk tilbake/ })
  // Two entries can be revoked at first. The current device is the one marked `denne`.
  await expect.poll(() => revoke.count()).toBe(2)
  // The `$` keeps out the entry that ends in "· denne". From the last text that is left, the path
  // climbs to the nearest `div` with a button in it: `ancestor` counts from the inside out, so
  // `[1]` is the closest one.
  const leftBehind = page.getByText(/^Linux · Zelto Chat$/).last().locator('xpath=ancestor::div[.//button][1]')
  await leftBehind.getByRole('button').click()
  // The first click only asks; the entry is revoked once `Bekreft` in the same row is pressed too.
  await leftBehind.getByText('Bekreft', { exact: true }).click()
  await expect.poll(() => revoke.count()).toBe(1)
  await page.getByText('Linux · Zelto Chat · denne').waitFor()
})
