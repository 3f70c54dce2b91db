import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { AxeResults } from 'axe-core'
import { chromium, type Browser, type Locator, type Page } from 'playwright-core'
import { createServer, type ViteDevServer } from 'vite'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { postInSlack } from '../workspace-server/areas/slack/slack.ts'
import { createTransport } from '../workspace-server/testing/transport.ts'
import { createWorkspace } from '../workspace-server/workspace.ts'
import { untilStill } from './support/page.ts'

/** The kit on its development page: what only a real engine can tell about places, keys, colours and long lists. */
let server: ViteDevServer
let browser: Browser
let page: Page
let complaints: string[]

beforeAll(async () => {
  server = await createServer({
    root: 'chat-ui/gallery',
    cacheDir: 'node_modules/.vite-gallery',
    logLevel: 'error',
    server: { port: 0, hmr: false, watch: null },
  })
  await server.listen()
  browser = await chromium.launch({ executablePath: process.env['ZELTO_ENGINE'] ?? '/usr/bin/chromium' })
})
afterAll(async () => {
  await browser?.close()
  await server?.close()
})
afterEach(async () => {
  await page.close()
  expect(complaints).toEqual([])
})

async function open(query: string, height = 800): Promise<void> {
  page = await browser.newPage({ viewport: { width: 1200, height }, colorScheme: 'light' })
  page.setDefaultTimeout(60_000)
  complaints = []
  page.on('pageerror', error => complaints.push(error.message))
  page.on('console', message => {
    if (message.text().includes('Content Security Policy')) complaints.push(message.text())
  })
  await page.goto(`${server.resolvedUrls!.local[0]}?${query}`)
  await page.getByRole('main').waitFor()
}

const press = (name: string) => page.getByRole('button', { name, exact: true }).click()

/** Only what shows is checked for contrast, so the window has to be high enough for all of the page. */
async function openWithAxe(query: string, height = 5400): Promise<(part: Locator) => Promise<void>> {
  const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')
  await open(query, height)
  await page.evaluate(axe)
  return async part => {
    // Half-faded colours would be judged too.
    await page.evaluate(() => Promise.allSettled(
      document.getAnimations().filter(animation => animation.timeline === document.timeline
        && animation.effect?.getComputedTiming().iterations === 1).map(animation => animation.finished),
    ))
    const { violations } = await part.evaluate(
      element => (window as unknown as { axe: { run(part: Element): Promise<AxeResults> } }).axe.run(element),
    )
    const bad = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical')
    expect(bad.map(({ id, nodes }) => `${id}: ${nodes.map(node => node.html).join(' ')}`)).toEqual([])
  }
}

test.each(['light', 'dark'])('everybody can decide on credit, %s', async scheme => {
  const check = await openWithAxe(`credit&scheme=${scheme}`)
  await page.getByText('Sperringen feilet').waitFor()
  await page.getByText('Kredittpostkassen er ikke koblet til.').waitFor()
  await check(page.locator('body'))
})

test.each(['light', 'dark'])('everybody can use every piece, %s', async scheme => {
  const check = await openWithAxe(`scheme=${scheme}`)
  await check(page.locator('body'))
  for (const sheet of ['Handlinger', 'Dialog', 'Bred dialog', 'Ark', 'Spørsmål', 'Slett …']) {
    await press(sheet)
    await check(page.getByRole('button', { name: 'Lukk', exact: true }).locator('..'))
    await page.keyboard.press('Escape')
  }
  await press('Vis feil')
  await check(page.getByRole('alert').filter({ hasText: 'Kunne ikke reagere' }))
  await press('Krasj denne delen')
  await check(page.getByRole('alert').filter({ hasText: 'Noe gikk galt' }))
})

test('a menu opens at once where it fits, and all of it can be reached in a low window', async () => {
  await open('', 480)
  // Notes every place at which the menu is seen.
  await page.evaluate(() => {
    const places: string[] = []
    Object.assign(window, { places })
    requestAnimationFrame(function look() {
      const panel = document.querySelector<HTMLElement>('[popover]:popover-open > div')
      if (panel && panel.style.opacity !== '0') places.push(`${panel.style.left} ${panel.style.top}`)
      requestAnimationFrame(look)
    })
  })
  const button = page.getByRole('button', { name: 'Handlinger' })
  await button.evaluate(element => {
    element.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: 1100, clientY: 460 }))
  })
  await page.getByRole('button', { name: 'Videresend' }).waitFor()
  const menu = (await page.locator('[popover] > div').boundingBox())!
  expect(menu.x).toBe(1100 - 260)
  expect(menu.y + menu.height).toBeCloseTo(460, 0)
  expect(await page.evaluate(() => [...new Set((window as unknown as { places: string[] }).places)])).toHaveLength(1)
  await page.keyboard.press('Escape')

  await press('Lang meny')
  const panel = (await page.locator('[popover] > div').boundingBox())!
  expect([panel.y, panel.height]).toEqual([8, 480 - 16])
  await page.keyboard.press('ArrowUp')
  const last = page.getByRole('button', { name: 'Selskap 40' })
  expect(await last.evaluate(element => element === document.activeElement)).toBe(true)
  expect((await last.boundingBox())!.y).toBeLessThan(480 - 30)
})

test('Escape closes the topmost layer alone, and the focus goes back to where it came from', async () => {
  await open('')
  await page.getByRole('button', { name: 'Dialog', exact: true }).focus()
  await page.keyboard.press('Enter')
  const name = page.getByRole('textbox', { name: 'Navn' })
  await name.pressSequentially('Fjord')
  await press('Mal')
  await page.getByRole('button', { name: 'Kunde' }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Kunde' }).waitFor({ state: 'detached' })
  expect(await name.inputValue()).toBe('Fjord')

  // A narrow window makes a sheet of the dialog, with everything that was written in it.
  await page.setViewportSize({ width: 700, height: 800 })
  expect(await name.inputValue()).toBe('Fjord')
  await page.keyboard.press('Escape')
  await name.waitFor({ state: 'detached' })
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Dialog')
})

test('everything follows the system when it turns dark, an open dialog too', async () => {
  await open('')
  await press('Dialog')
  const background = () => page.getByRole('dialog').evaluate(element => getComputedStyle(element).backgroundColor)
  expect(await background()).toBe('rgb(255, 255, 255)')
  await page.emulateMedia({ colorScheme: 'dark' })
  await expect.poll(background).toBe('rgb(21, 32, 34)')
})

test('notices show one after another and let clicks beside them through', async () => {
  await open('', 1900)
  await press('Vis feil')
  await press('Vis nytt forsøk')
  const retrying = page.getByRole('button', { name: 'Kunne ikke slette meldingen. Prøver igjen …' })
  await retrying.click({ force: true })
  expect(await retrying.isVisible()).toBe(true)
  expect(await page.getByRole('button', { name: 'Kunne ikke reagere. Lukk' }).count()).toBe(0)

  // The layer of the notice reaches over the whole width.
  const notice = (await retrying.boundingBox())!
  const beside = ({ x, y }: { x: number; y: number }) => document.elementFromPoint(x - 20, y)?.closest('main') !== null
  expect(await page.evaluate(beside, notice)).toBe(true)

  await page.getByRole('button', { name: 'Kunne ikke reagere. Lukk' }).click()
  await page.getByRole('button', { name: 'Kunne ikke reagere. Lukk' }).waitFor({ state: 'detached' })
})

test('a long list keeps its end and the row that is read, whatever comes', async () => {
  await open('list')
  const list = page.getByRole('region', { name: 'Meldinger' })
  const fromEnd = () => list.evaluate(element => element.scrollHeight - element.clientHeight - element.scrollTop)
  const placeOf = async (seq: number) => (await page.locator(`[data-seq="${seq}"]`).boundingBox())?.y
  await page.locator('[data-seq="9999"]').waitFor()
  await press('Ny')
  await page.locator('[data-seq="10000"]').waitFor()
  expect(await fromEnd()).toBeLessThan(1)

  await press('Hopp')
  await expect.poll(() => placeOf(5000)).toBeGreaterThan(200)
  // The list stays on its way until all sizes around the row are known.
  await untilStill(() => placeOf(5000))
  const before = await placeOf(5000)
  for (const change of ['Eldre', 'Ny', 'Begge veier']) {
    await press(change)
    await page.evaluate(() => new Promise(requestAnimationFrame))
    expect(await placeOf(5000), change).toBeCloseTo(before!, 0)
  }

  await page.locator('[data-seq="5000"]').evaluate(element => getSelection()!.selectAllChildren(element))
  await press('Til bunnen')
  await expect.poll(fromEnd).toBeLessThan(1)
  expect(await page.evaluate(() => getSelection()!.toString())).toContain('5000: ord og avtaler')
})

test('the tab of meetings leads to each by its row, its room, its code or its link', async () => {
  await open('meetings')
  const joins = (code: string) => page.getByRole('status').filter({ hasText: `Blir med i ${code}` }).waitFor()
  await page.getByRole('button', { name: 'Bli med i Skiftmøte' }).click()
  await joins('skift001')
  await page.getByRole('button', { name: /^Morgenmøte produksjon/ }).click()
  await joins('morge01')
  const code = page.getByRole('textbox', { name: 'Møtekode' })
  await code.fill('   ')
  await code.press('Enter')
  expect(await page.getByRole('button', { name: 'Bli med', exact: true }).isDisabled()).toBe(true)
  await code.fill(' https://stage.zelto.localhost/mote/PRIS0001 ')
  await code.press('Enter')
  await joins('pris0001')
  expect(await code.inputValue()).toBe('')

  await press('Kontoret')
  await page.getByText('Ingenting booket i dag.').waitFor()

  await press('Nytt møte')
  await page.getByRole('button', { name: 'Start møtet' }).evaluate((button: HTMLElement) => {
    button.click()
    button.click()
  })
  await joins('nytt1')
  expect(await page.getByRole('button', { name: /^Møte Pågår/ }).count()).toBe(1)
})

test('whoever reads in Slack keeps their place, whatever comes and fails', async () => {
  const workspace = createWorkspace()
  const ingrid = createTransport(workspace, workspace.people[0]!.email)
  await open('slack=live')
  await page.route('https://stage.zelto.localhost/**', async route => {
    const request = route.request()
    const headers = {
      'access-control-allow-credentials': 'true',
      'access-control-allow-headers': request.headers()['access-control-request-headers'] ?? '',
      'access-control-allow-origin': new URL(page.url()).origin,
    }
    if (request.method() === 'OPTIONS') return route.fulfill({ status: 204, headers })
    const answer = await ingrid(request.url(), { method: request.method() })
    if (answer.headers.get('content-type')?.includes('ndjson')) return answer.body?.cancel()
    await route.fulfill({ status: answer.status, headers, body: Buffer.from(await answer.arrayBuffer()) })
  })
  await page.reload()
  await page.getByRole('button', { name: 'Kanal: butikken' }).click()
  const list = page.getByRole('region', { name: 'Meldinger' })
  const fromEnd = () => list.evaluate(element => element.scrollHeight - element.clientHeight - element.scrollTop)
  await list.getByRole('article').first().waitFor()
  await expect.poll(fromEnd).toBeLessThan(1)
  const news = async (text: string) => {
    postInSlack(workspace.core, 'C1', 'Åse Østby', text)
    await press('Se etter nytt')
  }
  await news('Sist inn')
  await list.getByText('Sist inn').waitFor()
  await expect.poll(fromEnd).toBeLessThan(1)

  await list.hover()
  await page.mouse.wheel(0, -3000)
  await untilStill(fromEnd)
  const read = await list.evaluateHandle(element => {
    const { top } = element.getBoundingClientRect()
    return [...element.querySelectorAll('article')].find(row => row.getBoundingClientRect().top > top)!
  })
  const place = () => read.evaluate(row => (row.isConnected ? row.getBoundingClientRect().top : Number.NaN))
  const before = await place()
  for (const isRefused of [false, true, false]) {
    if (isRefused) workspace.faults.add({ path: '/messages', status: 503, times: 1 })
    await news('Nytt')
    const problem = page.getByRole('alert').filter({ hasText: 'Bestilt feil.' })
    await problem.waitFor({ state: isRefused ? 'visible' : 'detached' })
    await page.waitForTimeout(200)
    if (!isRefused) expect(await place()).toBeCloseTo(before, 0)
  }
  await press('Tilbake')
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Kanal: butikken')
  await page.keyboard.press('Enter')
  await list.waitFor()
  await page.keyboard.press('Escape')
  await list.waitFor({ state: 'detached' })
  workspace.close()
})

test.each(['unconnected', 'list'])('everybody can read Slack: %s', async state => {
  const check = await openWithAxe(`slack=${state}`, 900)
  await page.getByRole('heading', { name: 'Slack', exact: true }).waitFor()
  await check(page.locator('body'))
  if (state === 'unconnected') {
    await press('Koble til Slack')
    await page.getByText('Kunne ikke åpne lenken.').waitFor()
  }
  if (state !== 'list') return
  await page.getByRole('button', { name: 'Direktemelding: Åse Østby' }).click()
  await page.getByText('<b>Ikke</b> *rør* <').waitFor()
  await page.getByText('(tom melding)').waitFor()
  await check(page.locator('body'))
})
