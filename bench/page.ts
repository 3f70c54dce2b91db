/** The built page in a real engine, with a workspace of this process in place of a server. */
import { readFileSync } from 'node:fs'
import { extname, join } from 'node:path'
import { chromium, type Page, type Route } from 'playwright-core'
import { ENVIRONMENTS } from '../common/settings.ts'
import { findEngine } from '../runtime/engine/chromium.ts'
import { createTransport } from '../workspace-server/testing/transport.ts'
import type { Workspace } from '../workspace-server/workspace.ts'

const PAGE = '/page/'
const TYPES: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' }

/** Opens the app of somebody who has just signed in. Close `page.context().browser()` at the end. */
export async function openPage(workspace: Workspace, email: string): Promise<Page> {
  const transport = createTransport(workspace, email)
  const browser = await chromium.launch({ executablePath: findEngine(process.env) })
  const page = await browser.newPage({ viewport: { width: 1180, height: 780 } })
  await page.route('**/*', async route => {
    const { pathname } = new URL(route.request().url())
    if (!pathname.startsWith(PAGE)) return answer(route, transport)
    const file = join(import.meta.dirname, '../build/dist', pathname.slice(PAGE.length) || 'index.html')
    return route.fulfill({ body: readFileSync(file), contentType: TYPES[extname(file)] })
  })
  await signInAgain(page, workspace, email)
  return page
}

/** Loads the page anew, as after a start of the app. What it keeps on the disk is still there. */
export async function signInAgain(page: Page, workspace: Workspace, email: string): Promise<void> {
  await page.goto(`${ENVIRONMENTS.stage}${PAGE}`)
  const { password } = workspace.people.find(person => person.email === email)!
  await page.getByRole('textbox', { name: 'E-post' }).fill(email)
  await page.getByLabel('Passord', { exact: true }).fill(password)
  await page.getByRole('button', { name: 'Logg inn' }).click()
  await page.getByRole('list', { name: 'Samtaler' }).waitFor()
}

async function answer(route: Route, transport: typeof fetch): Promise<void> {
  const request = route.request()
  const body = request.postDataBuffer()
  const response = await transport(request.url(), {
    method: request.method(),
    headers: await request.allHeaders(),
    body: body && new Uint8Array(body),
  })
  // A live stream has no end, and what can't be answered whole can't be answered here. The page waits for it.
  if (response.headers.get('content-type')?.includes('ndjson')) return response.body?.cancel()
  await route.fulfill({
    status: response.status,
    headers: Object.fromEntries(response.headers),
    body: Buffer.from(await response.arrayBuffer()),
  })
}
