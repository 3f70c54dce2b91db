import { mkdtempSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createSessions } from '../network/sessions.ts'
import { ENGINE_FLAGS, findEngine } from './chromium.ts'
import { PageView } from './embeddedView.ts'
import { createViewEngine } from './viewEngine.ts'

const folder = mkdtempSync(join(tmpdir(), 'view-test-'))
const world = { executable: findEngine(process.env)!, profile: folder, flags: ENGINE_FLAGS }
const engine = createViewEngine(world)
const secureStorage = { isEncryptionAvailable: () => false, encryptString: () => Buffer.alloc(0), decryptString: () => '' }
const sessions = createSessions({ dir: folder, secureStorage, hosts: [] })
const QUESTIONS = `
  alert('Hei')
  onload = () => setTimeout(() => (location.hash = [confirm('Slette?'), confirm('Sikker?'), prompt('Navn?')].join()))`
const COOKIES = `
  onload = () => setTimeout(async () => {
    await fetch('/renew')
    document.cookie = 'theme=dark'
    await fetch('/cookies')
    location.hash = 'done'
  })`
const server = createServer(({ url }, response) => {
  if (url === '/renew') response.setHeader('set-cookie', ['login=; Max-Age=0; Path=/', 'visit=2; Path=/'])
  response.setHeader('content-type', 'text/html')
  response.end(`<script>${url === '/cookies' ? COOKIES : QUESTIONS}</script>`)
})
let host = ''

beforeAll(async () => {
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  host = `127.0.0.1:${(server.address() as AddressInfo).port}`
})

afterAll(async () => {
  await engine.close()
  server.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 10 })
})

test('puts the questions of a page to the person, and lets it go on', async () => {
  const asked: string[] = []
  const view = new PageView(engine, sessions.defaultSession, async ({ message, detail, buttons }) => {
    asked.push([message, detail, ...buttons!].join(' '))
    return { response: detail === 'Sikker?' ? 1 : 0 }
  })
  const places: string[] = []
  view.webContents.on('did-navigate-in-page', (_event, url) => places.push(new URL(url).hash))
  await view.webContents.loadURL(`http://${host}/`)
  await vi.waitFor(() => expect(places).toEqual(['#true,false,']))
  expect(asked).toEqual([`${host} Hei OK`, `${host} Slette? OK Avbryt`, `${host} Sikker? OK Avbryt`])
  view.webContents.close()
})

test('leaves its cookies to the session, unless that was emptied', async () => {
  const session = sessions.fromPartition('portal')
  const names = async () => (await session.cookies.get({})).map(({ name, value }) => `${name}=${value}`).sort()
  const visit = async () => {
    for (const name of ['login', 'visit']) await session.cookies.set({ url: 'https://127.0.0.1/', name, value: '1' })
    const view = new PageView(engine, session, async () => ({ response: 0 }))
    const done = new Promise(resolve => view.webContents.on('did-navigate-in-page', resolve))
    await view.webContents.loadURL(`http://${host}/cookies`)
    await done
    view.webContents.close()
  }
  await visit()
  await vi.waitFor(async () => expect(await names()).toEqual(['theme=dark', 'visit=2']))
  await visit()
  await session.clearStorageData()
  // The engine answers in turn, so whatever the closed view still asked for has come by then.
  const { close } = await engine.openPage(() => {})
  await close()
  expect(await names()).toEqual([])
})

test('the engine ends some time after its last view, and starts again with the next one', async () => {
  const profile = join(folder, 'brief')
  const brief = createViewEngine({ ...world, profile, idleMs: 100 })
  for (let visit = 0; visit < 2; visit += 1) {
    const { browser, close } = await brief.openPage(() => {})
    await close()
    await browser.ended
  }
  await brief.close()
})
