/*
 * Shows a gallery of difficult mails in a bare browser and checks what their frames may do: open
 * links, take height, pass on keys and scrolling, and load pictures. Vite serves the gallery, and
 * its policy tag is cut out before the page loads. All tests share one page and one set of
 * requests, so order matters: the last test presses every button for pictures and also judges what
 * the earlier tests set off.
 */
import { chromium, type Browser, type Page, type Request } from 'playwright-core'
import { createServer, type ViteDevServer } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { untilStill } from './support/page.ts'

/** Mails from strangers, on a page without any policy of its own: the cleaning alone has to hold. */
let server: ViteDevServer
let browser: Browser
let page: Page
/** What the frames have asked for. What a policy refuses never leaves, though the engine tells of it. */
let requests: Set<Request>

beforeAll(async () => {
  // Port 0 lets the system pick a free one. Without hot reload and file watching, a saved file
  // can't reload the page in the middle of a test.
  server = await createServer({
    root: 'chat-ui/gallery',
    cacheDir: 'node_modules/.vite-gallery-mails',
    logLevel: 'error',
    server: { port: 0, hmr: false, watch: null },
  })
  await server.listen()
  browser = await chromium.launch({ executablePath: process.env['ZELTO_ENGINE'] ?? '/usr/bin/chromium' })
  page = await browser.newPage({ viewport: { width: 900, height: 700 } })
  page.setDefaultTimeout(60_000)
  requests = new Set()
  page.on('request', request => {
    if (request.frame() !== page.mainFrame()) requests.add(request)
  })
  page.on('requestfailed', request => {
    if (request.failure()?.errorText === 'csp') requests.delete(request)
  })
  const address = `${server.resolvedUrls!.local[0]}?mails`
  // Must stand before `goto`, since the policy counts from the moment the document is read. The
  // pattern has no `g` flag, so it removes the first such tag only.
  await page.route(address, async route => {
    const response = await route.fetch()
    await route.fulfill({ response, body: (await response.text()).replace(/<meta\s+http-equiv[^>]*>/, '') })
  })
  await page.goto(address)
  await page.getByRole('region', { name: 'clobbering' }).waitFor()
})
afterAll(async () => {
  // If the setup fails halfway, either of these may be unset, and the other still has to be
  // closed.
  await browser?.close()
  await server?.close()
})

/**
 * `data:` addresses carry their content with them and ask nobody, so they don't count.
 */
const asked = () => [...requests].map(request => request.url()).filter(url => !url.startsWith('data:'))
const mail = (name: string) => page.getByRole('region', { name, exact: true })
const heightOf = async (name: string) => (await mail(name).locator('iframe').boundingBox())!.height
const opened = () => page.evaluate(() => (window as unknown as { opened: string[] }).opened)

test('links open outside, whatever button presses them, and the mail stays', async () => {
  const links = mail('ordinary').frameLocator('iframe')
  // Six texts, each pressed with the left and the middle button, make twelve clicks, yet only six
  // openings are expected from them: three addresses, twice each. The picture adds the seventh.
  for (const name of ['Lenke', 'Uten skjema', 'Skriv', 'Skript', 'Hit', 'Ned']) {
    await links.getByText(name, { exact: true }).click()
    await links.getByText(name, { exact: true }).click({ button: 'middle' })
  }
  await links.getByAltText('Kart').click()
  const twice = ['https://firma.example/a', 'https://firma.example/b', 'mailto:kari@firma.example'].flatMap(one => [one, one])
  expect(await opened()).toEqual([...twice, 'https://firma.example/kart'])
  expect(await links.getByText('Lenke').isVisible()).toBe(true)
  // A middle click would by itself open a tab; one page in the context shows that none did.
  expect(browser.contexts()[0]!.pages()).toHaveLength(1)
})

test('a mail that wants the height of the window gets its own, and grows with what folds out', async () => {
  // The window is 700 high, so a frame that simply took that height would fall outside these
  // bounds.
  const before = await heightOf('tall')
  expect(before).toBeGreaterThan(320)
  expect(before).toBeLessThan(420)
  // A frame that is measured by its content and then resized could grow again with every
  // measurement. The height must be the same after a pause.
  await page.waitForTimeout(300)
  expect(await heightOf('tall')).toBe(before)
  await mail('tall').frameLocator('iframe').getByText('Mer').click()
  await expect.poll(() => heightOf('tall')).toBeGreaterThan(before + 180)
})

test('keys pressed in a mail reach the page, and wheel and keys scroll it', async () => {
  await page.evaluate(() => {
    // Listens on the page's own window, not in the frame. The click below puts the focus inside
    // the mail, so Escape has to be passed out to be seen here.
    addEventListener('keydown', ({ key }) => Object.assign(window, { lastKey: key }), true)
  })
  await mail('tall').frameLocator('iframe').getByText('Høy').click()
  await page.keyboard.press('Escape')
  expect(await page.evaluate(() => (window as unknown as { lastKey: string }).lastKey)).toBe('Escape')
  const top = async () => (await mail('tall').boundingBox())!.y
  const before = await top()
  await page.keyboard.press('PageDown')
  await expect.poll(top).toBeLessThan(before - 100)
  // The scrolling from PageDown must have ended, or its remainder would be taken for the work of
  // the wheel.
  await untilStill(top)
  const after = await top()
  await page.mouse.wheel(0, 300)
  await expect.poll(top).toBeLessThan(after - 100)
})

test('no mail asks anybody for anything before its pictures are wanted, and never the app itself', async () => {
  await page.waitForTimeout(1000)
  expect(asked()).toEqual([])
  const buttons = page.getByRole('button', { name: 'Vis bilder' })
  expect(await buttons.count()).toBeGreaterThan(20)
  // Each press has to make its button go away, which is why the first one is taken every time and
  // the loop comes to an end.
  while (await buttons.count() > 0) await buttons.first().click()
  await expect.poll(() => asked().length).toBeGreaterThan(30)
  await page.waitForTimeout(1000)
  const origins = new Set(asked().map(url => new URL(url).origin))
  // The whole list is compared, so a single request to the gallery's own server would show up as a
  // second origin.
  expect([...origins]).toEqual(['https://tracker.zelto.localhost'])
})
