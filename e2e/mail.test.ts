/*
 * Goes through a mail's life in the real app: reading, loading its pictures, archiving and
 * undoing, answering with a draft that outlasts closing and changing tabs, and sending. A second
 * test takes one made-up mail with a huge link and checks that stray second clicks never open it,
 * while a deliberate click does. Requests from the mail's frame and calls to `window.open` are
 * collected in the test process, so that silence can be checked as well as action.
 */
import type { Page, Request } from 'playwright-core'
import { expect } from 'vitest'
import { people, signIn, test } from './support/app.ts'
import { clickTwice, press } from './support/page.ts'

/**
 * The subject must follow a full stop and a space in the button's name. It goes into the pattern
 * unescaped, so a character such as `?` would act as pattern syntax. The first of several matches
 * is taken.
 */
const row = (page: Page, subject: string) => page.getByRole('button', { name: new RegExp(`\\. ${subject}`) }).first()

test('somebody reads, puts away, answers and finds a half-written mail again', async ({ openApp }) => {
  const { page } = await openApp()
  await signIn(page, people().find(person => person.name.startsWith('Ingrid'))!)
  // Holds what frames other than the main one ask for, leaving out `data:` addresses. It has to
  // listen before the mail is opened, or early requests would be missed.
  const outside = new Set<Request>()
  page.on('request', request => {
    if (request.frame() !== page.mainFrame() && !request.url().startsWith('data:')) outside.add(request)
  })
  // A request refused by the page's policy is announced first and fails afterwards, so it is taken
  // out again here.
  page.on('requestfailed', request => {
    if (request.failure()?.errorText === 'csp') outside.delete(request)
  })
  await page.getByRole('tab', { name: /^Arbeid/ }).click()
  await row(page, 'Ukens nytt').waitFor()

  // A newsletter shows as it was meant, and its sender hears of nothing until the pictures are wanted.
  await row(page, 'Ukens nytt').click()
  const letter = page.frameLocator('iframe')
  await letter.getByRole('heading', { name: 'Ukens nytt om surdeig' }).waitFor()
  // That nothing happens can't be polled for; late requests get half a second to show up.
  await page.waitForTimeout(500)
  expect([...outside].map(request => request.url())).toEqual([])
  await press(page, 'Vis bilder')
  // `naturalWidth` stays 0 until the image has really loaded, so a visible but broken picture
  // doesn't pass.
  await expect.poll(() => letter.getByAltText('Årets kake').evaluate(image => (image as HTMLImageElement).naturalWidth)).toBeGreaterThan(0)
  // Requests for pictures are allowed by now, but none from the frame may have `/api/` in its
  // address.
  expect([...outside].filter(request => request.url().includes('/api/'))).toEqual([])

  await press(page, 'Arkiver')
  await row(page, 'Ukens nytt').waitFor({ state: 'detached' })
  await press(page, 'Angre')
  await row(page, 'Ukens nytt').waitFor()

  await row(page, 'Re: Rundstykker').click()
  await page.getByText('Tusen takk, vi gleder oss!').last().waitFor()
  const answer = page.getByRole('button', { name: 'Svar alle' }).first()
  const body = page.getByRole('textbox', { name: 'Innhold' })
  await answer.press('Enter')
  await body.press('Escape')
  // Whoever closes it is back at the way in.
  await expect.poll(() => answer.evaluate(button => button === document.activeElement)).toBe(true)
  // This Enter goes to whatever has the focus, so it reopens the answer only because the focus
  // came back to the button.
  await page.keyboard.press('Enter')
  await body.fill('Takk for sist')
  // Ctrl+Z knows what the assistant has written and taken back.
  await press(page, 'Forbedre')
  await expect.poll(() => body.inputValue()).toContain('Forbedre svaret')
  await body.press('End')
  // Words typed after the assistant's text make the undo harder: `Angre` goes back to "Takk for
  // sist" in one step, and Ctrl+Z must bring back both the assistant's text and " Ses!".
  await page.keyboard.type(' Ses!')
  await press(page, 'Angre')
  expect(await body.inputValue()).toBe('Takk for sist')
  await body.press('Control+z')
  expect(await body.inputValue()).toMatch(/Forbedre svaret.* Ses!$/)
  await body.fill('Takk for sist')
  await page.keyboard.press('Escape')
  await press(page, 'Fortsett å skrive')

  // Leaves the section and returns. The draft must be open with its text, without another press on
  // `Fortsett å skrive`.
  await page.getByRole('tab').first().click()
  await page.getByRole('tab', { name: /^Arbeid/ }).click()
  expect(await body.inputValue()).toBe('Takk for sist')
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await page.getByText('Sendt', { exact: true }).last().waitFor()
  await page.getByRole('region', { name: 'Melding fra Du' }).getByText('Takk for sist').waitFor()
})

test('a double click on a mail presses nothing in it, and its link can be opened and copied', async ({ openApp }) => {
  const { page } = await openApp()
  await signIn(page, people().find(person => person.name.startsWith('Ingrid'))!)
  await page.getByRole('tab', { name: /^Arbeid/ }).click()
  await page.setViewportSize({ width: 600, height: 800 })
  // The link is 2000 pixels high in a window of 800, so it lies under the pointer almost wherever
  // the mail appears. The picture gives the mail something to hold back.
  const mail = {
    email_id: '1', direction: 'inbound', from_email: 'ordre@firma.example', read_at: '2027-01-01T00:00:00Z',
    body_html: '<a href="https://firma.example/ja" style="display: block; height: 2000px">Bekreft bestillingen</a>'
      + '<img src="https://firma.example/kart.png">',
  }
  await page.route(/\/threads\/[^/]+\/messages/, route => route.fulfill({ json: { messages: [mail] } }))
  const opened: string[] = []
  await page.exposeFunction('tell', (url: string) => void opened.push(url))
  // `window.open` now only reports the address to `opened`, so no real window appears and each
  // opening can be counted.
  await page.evaluate(() => Object.assign(window, { open: (window as unknown as { tell: (url: string) => void }).tell }))

  const link = page.frameLocator('iframe').getByText('Bekreft bestillingen')
  const { x, y, height } = (await row(page, 'Ukens nytt').boundingBox())!
  await page.mouse.click(x + 200, y + height / 2)
  await link.waitFor()
  // The second half of the double click is sent by hand, once the link is there. The pointer
  // hasn't moved since it pressed the row, so this press lands in the mail.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await page.waitForTimeout(600)
  expect(opened).toEqual([])
  // The mail moves up to where the button was, and waits for its pictures.
  await page.route(/kart\.png/, () => {})
  await clickTwice(page.getByRole('button', { name: 'Vis bilder' }), link)
  await page.waitForTimeout(600)
  expect(opened).toEqual([])
  // Shows that the link does work. Without this, the empty lists above would prove nothing.
  await link.click()
  await expect.poll(() => opened).toEqual(['https://firma.example/ja'])
  await link.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Kopier lenke' }).click()
  await page.getByRole('button', { name: 'Tilbake' }).click()
  const search = page.getByPlaceholder(/^Søk/).first()
  // Pasting into the search field shows what the menu put on the clipboard.
  await search.press('Control+v')
  await expect.poll(() => search.inputValue()).toBe('https://firma.example/ja')
})
