import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { PlatformWindow, SecureStorage } from '../../desktop/platform.ts'
import { ensureDisplay } from '../machine/display.ts'
import { createPlatform } from './platform.ts'
import type { PageContents } from './webContents.ts'

const noStorage: SecureStorage = {
  isEncryptionAvailable: () => false,
  getSelectedStorageBackend: () => 'basic_text',
  encryptString: () => Buffer.from(''),
  decryptString: () => '',
}

const PRELOAD = `
  const { contextBridge, ipcRenderer } = require('electron')
  contextBridge.exposeInMainWorld('bridge', {
    platform: process.platform,
    call: (...args) => ipcRenderer.invoke('call', ...args),
    onEvent: handler => ipcRenderer.on('event', (_event, value) => handler(value)),
  })`

const profile = mkdtempSync(join(tmpdir(), 'engine-test-'))
let exited = (_code: number) => {}
const exit = new Promise<number>(resolve => (exited = resolve))
const platform = createPlatform({
  argv: [`--user-data-dir=${profile}`],
  version: '1.0.0',
  isPackaged: false,
  hosts: [],
  ensureDisplay,
  openSecureStorage: async () => noStorage,
  exit: exited,
})

/** What the pages said on their console, which is how they report here. */
const said: string[] = []
const requests: Request[] = []
let window: PlatformWindow

beforeAll(async () => {
  const { app, protocol, ipcMain } = platform
  writeFileSync(join(profile, 'preload.js'), PRELOAD)
  app.setPath('userData', profile)
  protocol.registerSchemesAsPrivileged([{ scheme: 'zelto' }])
  protocol.handle('zelto', answer)
  ipcMain.handle('call', ({ sender, senderFrame }, ...args) => {
    if (senderFrame !== sender.mainFrame) throw new Error('Untrusted')
    if (args[0] === 'fail') throw new Error('It failed')
    return args
  })
  expect(app.requestSingleInstanceLock()).toBe(true)
  await app.whenReady()
  window = new platform.Window({ webPreferences: { preload: join(profile, 'preload.js') } })
  window.webContents.on('console-message', ({ message }) => said.push(message))
  await window.loadURL('zelto://app/index.html')
}, 20_000)

afterAll(async () => {
  platform.app.exit(0)
  await exit
  rmSync(profile, { recursive: true, force: true })
})

/** Runs what the tests send it, and reports on the console. */
const PAGE = `<!doctype html><title>Test</title><body><script>
  bridge.onEvent(async ([mark, work]) => {
    const result = await eval(work)().then(value => ({ value }), error => ({ error: error.message }))
    console.log(mark + JSON.stringify(result))
  })
</script>`

function answer(request: Request): Response {
  requests.push(request)
  const { pathname } = new URL(request.url)
  if (pathname === '/index.html') {
    return new Response(PAGE, { headers: { 'content-type': 'text/html' } })
  }
  return new Response(pathname)
}

/** Runs a function in the page and answers its result. */
async function inPage<T>(work: () => Promise<T>): Promise<T> {
  const mark = `result ${Math.random()} `
  window.webContents.send('event', [mark, String(work)])
  const report = await heard(line => line.startsWith(mark))
  const { value, error } = JSON.parse(report.slice(mark.length)) as { value: T; error?: string }
  if (error) throw new Error(error)
  return value
}

/** Waits until the page says something on its console. */
async function heard(matches: (line: string) => boolean): Promise<string> {
  for (;;) {
    const line = said.find(matches)
    if (line) return line
    await once(window.webContents as PageContents, 'console-message')
  }
}

declare const bridge: { call(...args: unknown[]): Promise<unknown> }

test('carries values over the bridge and back', async () => {
  expect(await inPage(async () => {
    const [date, bytes, nothing, fields] = (await bridge.call(new Date(5), new Uint8Array([1, 2]), undefined, { a: [NaN] })) as any[]
    return [date.getTime(), bytes instanceof Uint8Array, bytes[1], nothing === undefined, String(fields.a[0])]
  })).toEqual([5, true, 2, true, 'NaN'])
  await expect(inPage(() => bridge.call('fail'))).rejects.toThrow("Error invoking remote method 'call': Error: It failed")
  console.log(await inPage(async () => { const t = performance.now(); for (let i=0;i<500;i++) await bridge.call(i); return performance.now()-t}), said)
})
