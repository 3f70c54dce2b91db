import { chromium, type Browser, type BrowserContextOptions, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { normalizeArtifact } from '../chat-core/artifacts/document/normalize.ts'
import { injectLiveDataScript } from '../chat-core/artifacts/page/liveData.ts'
import { renderArtifactPage } from '../chat-core/artifacts/page/page.ts'
import { exampleArtifacts } from '../chat-core/artifacts/testing/examples.ts'

/** Artifact pages by themselves, as any browser opens them. */
const SITE = 'https://pages.example/'
const examples = exampleArtifacts(new Date())
let browser: Browser
let page: Page
/** What left the page, and what its policy kept in. */
let requests: string[]
let refused: number

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: process.env['ZELTO_ENGINE'] ?? '/usr/bin/chromium' })
})
afterAll(() => browser?.close())
afterEach(async () => {
  await page.context().close()
  expect(requests).toEqual([])
})

/** `files` by name; the first opens. */
async function open(files: Record<string, string>, options: BrowserContextOptions = {}): Promise<void> {
  const context = await browser.newContext({ viewport: { width: 900, height: 500 }, ...options })
  page = await context.newPage()
  page.setDefaultTimeout(60_000)
  requests = []
  refused = 0
  page.on('console', message => {
    if (message.text().includes('Content Security Policy')) refused += 1
  })
  await context.route('**/*', route => {
    const html = files[route.request().url().slice(SITE.length)]
    if (html === undefined) requests.push(route.request().url())
    return html === undefined ? route.abort() : route.fulfill({ contentType: 'text/html', body: html })
  })
  await page.goto(SITE + Object.keys(files)[0])
}

test('tabs, the change feed and contents work without script, by mouse and by keys', async () => {
  const { title, content, tabs } = examples.design!
  const all = { ...examples.document, title, changes: examples.changes!.changes, tabs, body_tab: 'Sida' }
  await open({ page: renderArtifactPage(all) }, { javaScriptEnabled: false })
  expect(content).toBeTruthy()
  const tab = (name: string) => page.getByRole('radio', { name })
  const shows = (text: string) => page.getByText(text).first().isVisible()

  await page.keyboard.press('Tab')
  expect(await tab('Sida').isChecked()).toBe(true)
  expect([await shows('Yrkesskadeforsikringen'), await shows('Velg varer'), await shows('Rabattkoder')]).toEqual([true, false, false])
  await page.keyboard.press('ArrowRight')
  expect(await tab('Flyt').isChecked()).toBe(true)
  expect([await shows('Yrkesskadeforsikringen'), await shows('Velg varer'), await shows('Rabattkoder')]).toEqual([false, true, false])
  await page.getByText('Endringer', { exact: false }).first().click()
  expect(await tab('Endringer 2').isChecked()).toBe(true)
  expect([await shows('Yrkesskadeforsikringen'), await shows('Velg varer'), await shows('Rabattkoder')]).toEqual([false, false, true])

  await page.getByText('Sida').click()
  await page.getByRole('navigation', { name: 'Innhold' }).getByRole('link', { name: 'Forsikring' }).click()
  await expect.poll(async () => (await page.getByRole('heading', { name: 'Forsikring' }).boundingBox())!.y).toBeLessThan(400)
})

test('a table sorts by Norwegian letters and by numbers', async () => {
  await open({ page: renderArtifactPage(examples.table) })
  const column = (index: number) => page.locator(`tbody td:nth-child(${index})`).allTextContents()
  await page.getByRole('columnheader', { name: 'Vare' }).click()
  expect((await column(1)).slice(-2)).toEqual(['Zimtstern', 'Ålesundsbolle'])
  const sold = page.getByRole('columnheader', { name: 'Solgt i april' })
  await sold.focus()
  await page.keyboard.press('Enter')
  expect((await column(4)).slice(0, 6)).toEqual(['99', '430', '615', '720', '840', '1 234,5'])
  await page.keyboard.press('Space')
  expect(await sold.getAttribute('aria-sort')).toBe('descending')
  expect((await column(4))[0]).toBe('6 900')
})

test('no text of a document becomes markup', async () => {
  const attack = '"><img src=x onerror=hit()>'
  const texts = new Set([
    'title', 'summary', 'owner', 'epic', 'note', 'by', 'label', 'name', 'detail', 'text', 'decision', 'rationale', 'option',
    'why', 'review_trigger', 'evidence', 'open_questions', 'tags', 'body_tab', 'repo', 'branch', 'author', 'message',
    'doc_note', 'step', 'vare',
  ])
  /** The same document with the attack in each of its texts, and a link that would run in those that may be long. */
  const poisoned = (value: unknown, name = ''): unknown => {
    if (Array.isArray(value)) return value.map(entry => poisoned(entry, name))
    if (typeof value === 'object' && value) {
      return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, poisoned(entry, key)]))
    }
    if (name === 'text' || name === 'detail') return `${attack}\n[x](javascript:hit()) \`${attack}\`\n|a|\n|-|\n|${attack}|\n> ${attack}`
    return texts.has(name) ? attack : value
  }
  const everything = {
    ...examples.plan, ...examples.archived, format: 'plan', content: attack, language: undefined, tabs: examples.design!.tabs,
    sections: examples.document!.sections, decisions: examples.document!.decisions, changes: examples.changes!.changes,
    open_questions: ['?'], body_tab: 'x', archive: { reason: 'done', note: 'x', by: 'x' },
  }
  const files = Object.fromEntries(
    [everything, examples.table, examples.code, examples.document].map((document, index) =>
      [`${index}`, renderArtifactPage(poisoned(normalizeArtifact(document)))]),
  )
  await open(files)
  for (const name of Object.keys(files)) {
    await page.goto(SITE + name)
    expect(await page.title()).toBe(attack)
    expect(await page.locator('img, [onerror], a[href^=javascript]').count()).toBe(0)
  }
  expect(refused).toBe(0)
})

test('a page of an author keeps what it knows', async () => {
  const content = `<img src="https://a.example/x"><iframe src="https://a.example/"></iframe>
    <script>
      new Image().src = 'https://a.example/?' + document.title
      Promise.allSettled([fetch('https://a.example/'), import('https://a.example/x.js')]).then(() => { document.title = 'Ferdig' })
    </script>`
  await open({ page: renderArtifactPage({ title: 'Hemmelig', content }) })
  await expect.poll(() => page.title()).toBe('Ferdig')
  expect(refused).toBeGreaterThanOrEqual(5)
})

test('a page gets live numbers from its host, and says so when there is none', async () => {
  const html = injectLiveDataScript(renderArtifactPage(examples.numbers), ['owner.sales'])
  const host = `<iframe src="page" sandbox="allow-scripts"></iframe><script>
    onmessage = ({ source, data }) => {
      if (data.type === 'hello') source.postMessage({ __zelto: data.__zelto, type: 'ready', company: 'solbakken' }, '*')
      else source.postMessage({ ...data, ok: true, rows: [{ name: 'Molde', amount: 1200 }] }, '*')
    }
  </script>`
  await open({ host, page: html })
  await page.frameLocator('iframe').getByText('Molde').waitFor()
  const asked = page.frames()[1]!.evaluate(() =>
    (window as unknown as { zelto: { data(name: string): Promise<unknown> } }).zelto.data('owner.gl').catch(String))
  expect(await asked).toBe('Error: Siden har ikke bedt om «owner.gl». Legg navnet i data.bindings.')
  await page.goto(`${SITE}page`)
  await page.getByText('Levende tall er ikke tilgjengelig her.').waitFor()
})
