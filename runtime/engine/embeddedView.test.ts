import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { createSessions } from '../network/sessions.ts'
import { ENGINE_FLAGS, findEngine } from './chromium.ts'
import { PageView } from './embeddedView.ts'
import { createViewEngine } from './viewEngine.ts'

const folder = mkdtempSync(join(tmpdir(), 'view-test-'))
const engine = createViewEngine({ executable: findEngine(process.env)!, profile: folder, flags: ENGINE_FLAGS })
const secureStorage = { isEncryptionAvailable: () => false, encryptString: () => Buffer.alloc(0), decryptString: () => '' }
const { defaultSession } = createSessions({ dir: folder, secureStorage, hosts: [] })
const server = createServer((_request, response) => {
  response.setHeader('content-type', 'text/html')
  response.end(`<script>
    alert('Hei')
    onload = () => setTimeout(() => (location.hash = [confirm('Slette?'), confirm('Sikker?'), prompt('Navn?')].join()))
  </script>`)
})

afterAll(async () => {
  await engine.close()
  server.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
})

test('puts the questions of a page to the person, and lets it go on', async () => {
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`
  const asked: string[] = []
  const view = new PageView(engine, defaultSession, async ({ message, detail, buttons }) => {
    asked.push([message, detail, ...buttons!].join(' '))
    return { response: detail === 'Sikker?' ? 1 : 0 }
  })
  const places: string[] = []
  view.webContents.on('did-navigate-in-page', (_event, url) => places.push(new URL(url).hash))
  await view.webContents.loadURL(`http://${host}/`)
  await vi.waitFor(() => expect(places).toEqual(['#true,false,']), 5000)
  expect(asked).toEqual([`${host} Hei OK`, `${host} Slette? OK Avbryt`, `${host} Sikker? OK Avbryt`])
  view.webContents.close()
}, 20_000)
