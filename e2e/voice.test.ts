/*
 * Talks and writes to an assistant in a panel above the open conversation, and follows three
 * things meanwhile: whether a microphone is live, where the keyboard's focus is, and whether the
 * draft in the composer survives. The microphone is judged by the media tracks themselves and not
 * by what the panel says, through a wrapper that has to be in place before the first conversation
 * by voice starts.
 */
import { expect } from 'vitest'
import type { Page } from 'playwright-core'
import { people, signIn, test } from './support/app.ts'
import { composer, message, openConversation, press } from './support/page.ts'

/** The engine's own word on whether a microphone is open. */
const isHeard = (page: Page) =>
  page.evaluate(() => (window as { tracks?: MediaStreamTrack[] }).tracks?.some(track => track.readyState === 'live') ?? false)

/**
 * Has to run before the microphone is opened, since tracks handed out earlier aren't known to it.
 * Until then isHeard answers false. The wrapper lives in the page, and a reload would remove it.
 */
const watchMicrophone = (page: Page) =>
  page.evaluate(() => {
    const devices = navigator.mediaDevices
    // getUserMedia works only when called on its own MediaDevices object, so the kept function is
    // bound to it.
    const ask = devices.getUserMedia.bind(devices)
    const tracks: MediaStreamTrack[] = []
    // The same array that is filled below, so isHeard sees later tracks too. Stopped ones stay in
    // it, and their readyState tells them apart.
    Object.assign(window, { tracks })
    devices.getUserMedia = async wanted => {
      const stream = await ask(wanted)
      tracks.push(...stream.getTracks())
      return stream
    }
  })

test('somebody talks with Nuvra beside their work, and sends what she wrote once they have seen it', async ({ openApp }) => {
  const [ingrid] = people()
  // In the order that microphoneThatHears uses: a second of silence, a second of voice, then two
  // minutes of silence, in which nothing spoken disturbs the written requests.
  const { page } = await openApp({ hears: [1, 1, 120] })
  await signIn(page, ingrid!)
  await openConversation(page, 'Jonas Berg')
  await composer(page).fill('Halvskrevet')
  await watchMicrophone(page)

  await page.keyboard.press('Control+Alt+h')
  const panel = page.getByRole('dialog', { name: 'Nuvra-assistent' })
  const field = panel.getByRole('textbox', { name: 'Skriv til Nuvra' })
  const ask = async (text: string) => {
    await field.fill(text)
    await field.press('Enter')
  }
  await panel.getByText('Klar', { exact: true }).waitFor()
  // Opening the panel alone mustn't open the microphone; the button below does that.
  expect(await isHeard(page)).toBe(false)
  await press(panel, 'Snakk med Nuvra')
  await panel.getByText('Hva er nytt?', { exact: true }).waitFor()
  await panel.getByText('Du har uleste meldinger').waitFor()
  expect(await isHeard(page)).toBe(true)

  await ask('Svar Jonas at jeg tar det i morgen')
  await press(panel, 'Send til Jonas Berg')
  await panel.getByText('Sendt til Jonas Berg.').waitFor()
  await message(page, 'Jeg tar det i morgen.').waitFor()

  await ask('Gå til innstillinger')
  const settings = page.getByRole('heading', { name: 'Innstillinger' }).first()
  await settings.waitFor()
  await panel.getByText('Her er Innstillinger.').waitFor()
  // Whoever writes to her goes on writing to her.
  await page.keyboard.type('Takk')
  expect(await field.inputValue()).toBe('Takk')
  await page.keyboard.press('Escape')
  await panel.waitFor({ state: 'detached' })
  // The first Escape closes the panel and its microphone but leaves the settings open. The second
  // one leads back to the conversation and its draft.
  expect([await isHeard(page), await settings.isVisible()]).toEqual([false, true])
  await page.keyboard.press('Escape')
  await expect.poll(() => composer(page).inputValue()).toBe('Halvskrevet')

  // The section has the same conversation.
  await page.getByRole('tab', { name: 'Nuvra' }).click()
  await page.getByRole('region', { name: 'Samtale med Nuvra' }).getByText('Her er Innstillinger.').waitFor()

  // What waits for a yes is still there after a look at what was said earlier.
  await page.getByRole('tab', { name: 'Samtaler' }).click()
  await page.keyboard.press('Control+Alt+h')
  await press(panel, 'Snakk med Nuvra')
  await panel.getByText('Lytter', { exact: true }).waitFor()
  await ask('Svar Jonas at jeg tar det i morgen')
  await panel.getByRole('region', { name: 'Svar til godkjenning' }).waitFor()
  await press(panel, 'Nuvra-historikk')
  await press(panel, 'Hotellavtalen')
  await press(panel, 'Send til Jonas Berg')
  await panel.getByText('Sendt til Jonas Berg.').waitFor()
})
