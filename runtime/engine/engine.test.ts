/*
 * Runs the platform from `createPlatform` against a real engine and looks at it from both ends:
 * `platform` and `window` act as the desktop process, while `page` is the same window driven over
 * the DevTools protocol. `beforeAll` starts one engine with one page for the whole run, so
 * whatever a test does to the document, or registers on the window or session, is still there for
 * the next. A page's fetch reaches the protocol handler, is noted in `requests` and goes to the
 * `answer` of the running test; a bridge call is noted in `callers` and `received` and echoed
 * back.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { PickedFile, type PlatformEvent, type PlatformWindow, type SecureStorage } from '../../desktop/platform.ts'
import { ensureDisplay } from '../machine/display.ts'
import { createPlatform } from './platform.ts'

const noStorage: SecureStorage = {
  isEncryptionAvailable: () => false,
  encryptString: () => Buffer.alloc(0),
  decryptString: () => '',
}

/**
 * Becomes a file in `beforeAll`, because a preload is given as a path. The page gets these two
 * functions and not `ipcRenderer` itself, and `onEvent` passes on the value without the event
 * object.
 */
const PRELOAD = `
  const { contextBridge, ipcRenderer } = require('electron')
  contextBridge.exposeInMainWorld('bridge', {
    call: (...args) => ipcRenderer.invoke('call', ...args),
    onEvent: handler => ipcRenderer.on('event', (_event, value) => handler(value)),
  })`

/**
 * Only types: functions given to `page.evaluate` run in the page, where the preload has put the
 * real object.
 */
declare const bridge: {
  call(...args: unknown[]): Promise<unknown[]>
  onEvent(handler: (value: unknown) => void): void
}

const profile = mkdtempSync(join(tmpdir(), 'engine-test-'))
/**
 * A promise runs its function at once, so `exited` is already the resolver when the platform is
 * given it below. Creating the platform first would hand over the empty placeholder, and
 * `afterAll` would wait forever.
 */
let exited = (_code: number) => {}
const exit = new Promise<number>(resolve => (exited = resolve))
/**
 * Port 0 lets the engine choose a free port, which `beforeAll` reads back from a file. The other
 * switch gives the camera and microphone test devices that no machine needs to have.
 */
const platform = createPlatform({
  argv: ['--remote-debugging-port=0', '--use-fake-device-for-media-stream'],
  version: '1.0.0',
  isPackaged: false,
  hosts: [],
  ensureDisplay,
  openSecureStorage: async () => noStorage,
  exit: exited,
})

let window: PlatformWindow
/** The same window as a person sees it. */
let page: Page
const requests: Request[] = []
/** Where the calls over the bridge came from. */
const callers: (string | undefined)[] = []
/**
 * Holds one entry for each argument, not for each call. `beforeEach` leaves it alone, so a test
 * that reads it has to empty it first.
 */
const received: unknown[] = []
/** What answers the page's calls in the running test. */
let answer: (request: Request) => Response | Promise<Response>

beforeAll(async () => {
  const { app, protocol, ipcMain } = platform
  const preload = join(profile, 'preload.js')
  writeFileSync(preload, PRELOAD)
  // Set before the app gets ready, since the file with the port is read from beneath this folder
  // afterwards.
  app.setPath('userData', profile)
  protocol.registerSchemesAsPrivileged([{ scheme: 'zelto' }])
  protocol.handle('zelto', request => {
    // Answered before anything is noted, so loading the page never counts in `requests`. `answer`
    // has no value yet at that time either, as `beforeEach` first runs after `beforeAll`.
    if (request.url === 'zelto://app/index.html') return html('<title>Test</title><script>voice = new AudioContext()</script>')
    requests.push(request)
    return answer(request)
  })
  ipcMain.handle('call', ({ senderFrame }, ...args) => {
    callers.push(senderFrame?.url)
    received.push(...args)
    if (args[0] === 'fail') throw new Error('It failed')
    return args
  })
  await app.whenReady()
  window = new platform.Window({ webPreferences: { preload } })
  await window.loadURL('zelto://app/index.html')

  // The engine writes the port it chose on the first line of this file; the lines after it are
  // dropped.
  const [port] = readFileSync(join(profile, 'Engine', 'DevToolsActivePort'), 'utf8').split('\n')
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  // Takes the page that `window` already shows instead of opening another, so both names stand for
  // one page.
  page = browser.contexts()[0]!.pages()[0]!
  // Without a listener of ours, the driver answers the page's questions itself.
  page.on('dialog', () => {})
})

// The arrays are emptied in place because the handlers hold on to these same ones. `answer` can
// simply be replaced, as the handler looks it up anew for each request.
beforeEach(() => {
  requests.length = 0
  callers.length = 0
  answer = () => new Response('')
})

afterAll(async () => {
  platform.app.quit()
  // `quit` only starts the ending. The folder has to stay until the exit callback has come, or it
  // could be removed while the engine still uses it.
  await exit
  rmSync(profile, { recursive: true, force: true })
})

const html = (body: string) => new Response(`<!doctype html>${body}`, { headers: { 'content-type': 'text/html' } })

test('carries values over the bridge, and failures back', async () => {
  const kinds = await page.evaluate(async () => {
    // Plain JSON would change all of these: the date to a string, the bytes to an object with
    // numbered keys, and `undefined` and `NaN` to null.
    const sent = [new Date(5), new Uint8Array([1, 2]), undefined, { list: [Number.NaN], $: 'a dollar' }]
    const back = await bridge.call(...sent)
    // The values are described inside the page, so the driver's own way of carrying results cannot
    // alter them. `JSON.stringify` writes `NaN` as null, hence the `[null]` expected below.
    return back.map(value => `${Object.prototype.toString.call(value)} ${JSON.stringify(value)}`)
  })
  expect(kinds).toEqual([
    '[object Date] "1970-01-01T00:00:00.005Z"',
    '[object Uint8Array] {"0":1,"1":2}',
    '[object Undefined] undefined',
    '[object Object] {"list":[null],"$":"a dollar"}',
  ])
  await expect(page.evaluate(() => bridge.call('fail'))).rejects.toThrow(
    "Error invoking remote method 'call': Error: It failed",
  )

  // The promise is wrapped in an object because `evaluateHandle` would otherwise wait for it to
  // settle. This way it returns once the listener is in place, and only then is the event sent.
  const news = await page.evaluateHandle(() => ({ heard: new Promise(resolve => bridge.onEvent(resolve)) }))
  window.webContents.send('event', 'news')
  expect(await news.evaluate(({ heard }) => heard)).toBe('news')
})

test('carries a picked file as the place where it lies, which no page can name itself', async () => {
  const path = join(profile, 'picked.txt')
  writeFileSync(path, 'x')
  await page.evaluate(() => void (document.body.innerHTML = '<input type="file">'))
  // The driver's own way hands the page the bytes alone.
  const session = await page.context().newCDPSession(page)
  const { result } = await session.send('Runtime.evaluate', { expression: 'document.querySelector("input")' })
  await session.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId })
  received.length = 0
  await page.evaluate(async wanted => {
    await bridge.call(document.querySelector('input')!.files![0], 'picked')
    // This file merely bears the wanted path as its name, and arrives as null. The same path sent
    // as text is just a string and arrives unchanged.
    await bridge.call(new File(['x'], wanted), wanted)
  }, path)
  expect(received).toEqual([new PickedFile(path), 'picked', null, path])
})

test('what a page saves goes to where the desktop process says, and ends as it ended there', async () => {
  const ends: string[] = []
  const names = ['en.txt', 'mappen/som/ikke/kan/lages.txt']
  // With a file called `mappen`, the folders of the second path cannot be made, so that download
  // has to fail.
  writeFileSync(join(profile, 'mappen'), 'A file has the folder\'s place')
  platform.session.defaultSession.on('will-download', (_event, item) => {
    // The number of downloads that have ended picks the name: 0 gives `en.txt`, 1 the impossible
    // path. This holds because the loop waits for each end before it starts the next download.
    item.setSavePath(join(profile, names[ends.length]!))
    item.once('done', (_done, state) => ends.push(`${item.getFilename()} ${state}`))
  })
  for (const [index] of names.entries()) {
    await page.evaluate(() => {
      const link = document.createElement('a')
      link.href = URL.createObjectURL(new Blob(['på disken']))
      link.download = 'Grøt.txt'
      link.click()
    })
    await vi.waitFor(() => expect(ends).toHaveLength(index + 1), 30_000)
  }
  expect(ends).toEqual(['Grøt.txt completed', 'Grøt.txt interrupted'])
  expect(readFileSync(join(profile, 'en.txt'), 'utf8')).toBe('på disken')
})

test('gives frames inside a page neither the bridge nor the right to speak for it', async () => {
  await page.evaluate(() => {
    const frame = document.createElement('iframe')
    frame.srcdoc = 'a mail'
    document.body.append(frame)
    return new Promise(resolve => (frame.onload = resolve))
  })
  const frame = page.frames()[1]!
  const found = () => ['bridge', 'callDesktop'].filter(name => name in globalThis)
  expect(await frame.evaluate(found)).toEqual([])

  // A frame that got hold of the engine's binding all the same is known for what it is.
  const devTools = await page.context().newCDPSession(page)
  // A binding added without naming a context appears in the frames too, so the frame can now send
  // the engine's kind of message itself.
  await devTools.send('Runtime.addBinding', { name: 'callDesktop' })
  await frame.evaluate(() => {
    const { callDesktop } = globalThis as unknown as { callDesktop(text: string): void }
    callDesktop(JSON.stringify({ type: 'invoke', call: 99, channel: 'call', args: [] }))
  })
  await page.evaluate(() => bridge.call())
  // The handler ran for both calls, but `senderFrame` gave the frame's own address for the first,
  // not that of the page around it.
  expect(callers).toEqual(['about:srcdoc', 'zelto://app/index.html'])
})

test('answers line by line, and stops when the page does', async () => {
  let cancelled = () => {}
  const cancelling = new Promise<void>(resolve => (cancelled = resolve))
  let nextLine = () => {}
  answer = () => {
    const body = new ReadableStream({
      start(controller) {
        let line = 0
        // Each call puts one more line into the open stream. The stream is never closed, so a
        // platform that waited for the whole body would leave the page's first read hanging.
        nextLine = () => controller.enqueue(new TextEncoder().encode(`{"line":${++line}}\n`))
        nextLine()
      },
      cancel: () => cancelled(),
    })
    return new Response(body, { headers: { 'content-type': 'application/x-ndjson' } })
  }
  await page.exposeFunction('nextLine', () => nextLine())
  const lines = await page.evaluate(async () => {
    const aborter = new AbortController()
    const response = await fetch('zelto://app/lines', { signal: aborter.signal })
    const reader = response.body!.pipeThrough(new TextDecoderStream()).getReader()
    const read = [(await reader.read()).value]
    // Each is asked for once the one before is here.
    while (read.length < 3) {
      await (window as unknown as { nextLine: () => Promise<void> }).nextLine()
      read.push((await reader.read()).value)
    }
    aborter.abort()
    return read
  })
  expect(lines).toEqual(['{"line":1}\n', '{"line":2}\n', '{"line":3}\n'])
  // Settles only when the page's abort has travelled back and cancelled the body's stream. The
  // request's own signal has to tell the same.
  await cancelling
  expect(requests[0]?.signal.aborted).toBe(true)
})

test('takes an upload while the page is still sending it, and may leave it unread', async () => {
  let firstPart = () => {}
  const arrived = new Promise<void>(resolve => (firstPart = resolve))
  answer = async request => {
    let text = ''
    for await (const part of request.body!.pipeThrough(new TextDecoderStream() as never)) {
      text += part
      // Called for every part, but only the first call counts, since a promise settles once.
      firstPart()
    }
    return new Response(text)
  }
  await page.exposeFunction('firstPartArrived', () => arrived)
  const echoed = await page.evaluate(async () => {
    const body = new ReadableStream({
      async start(controller) {
        controller.enqueue(new TextEncoder().encode('first, '))
        // The page holds back the rest until the handler has read the first part. Were the upload
        // gathered before being handed over, both sides would wait for each other.
        await (globalThis as unknown as { firstPartArrived(): Promise<void> }).firstPartArrived()
        controller.enqueue(new TextEncoder().encode('last'))
        controller.close()
      },
    })
    const response = await fetch('zelto://app/upload', { method: 'POST', body, duplex: 'half' } as RequestInit)
    return response.text()
  })
  expect(echoed).toBe('first, last')

  answer = () => new Response('too large', { status: 413 })
  const refused = await page.evaluate(async () => {
    // The handler answers without touching these 20 million bytes, and the page must still get the
    // answer instead of a network error.
    const body = new Blob([new Uint8Array(20_000_000)])
    const response = await fetch('zelto://app/upload', { method: 'POST', body })
    return response.text()
  })
  expect(refused).toBe('too large')
})

test('keeps no answer of a server, whatever that allows', async () => {
  answer = () => new Response('a message', { headers: { 'cache-control': 'private, max-age=1000' } })
  await page.evaluate(async () => {
    for (const _time of [1, 2]) await (await fetch('zelto://app/api/messages')).text()
  })
  // `max-age=1000` would let a browser take the second answer from its cache; two requests show
  // that both reached the handler.
  expect(requests).toHaveLength(2)
})

test('serves nobody but the app’s own pages', async () => {
  const outcome = await page.evaluate(
    () =>
      new Promise(resolve => {
        addEventListener('message', ({ data }) => resolve(data))
        const frame = document.createElement('iframe')
        frame.sandbox.add('allow-scripts')
        // With `no-cors` the fetch succeeds even when the answer may not be read, so `asked` says
        // only that something answered. The empty `requests` shows that it was not the app's
        // handler.
        frame.srcdoc = `<script>
          fetch('https://app.zelto.internal/api/secret', { mode: 'no-cors', credentials: 'include' })
            .then(() => parent.postMessage('asked', '*'), error => parent.postMessage(String(error), '*'))
        </script>`
        document.body.append(frame)
      }),
  )
  expect(outcome).toBe('asked')
  expect(requests).toEqual([])
})

test('shows the newest of many notifications, lets them be closed, and sounds once', async () => {
  await page.evaluate(() => {
    const { start } = OscillatorNode.prototype
    Object.assign(window, { sounds: 0 })
    // Counts each start and then calls the original, so the sound still plays.
    OscillatorNode.prototype.start = function (when) {
      ;(window as unknown as { sounds: number }).sounds++
      start.call(this, when)
    }
  })
  const tell = (id: number, hasReply = false) =>
    new Promise(shown => {
      const notification = new platform.Notification({ title: `Varsel ${id}`, body: 'Hei', hasReply })
      notification.on('show', () => shown(id))
      notification.show()
    })
  // For the app they come at once, however long the engine takes to show them.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now())
  await tell(0, true)
  await page.getByRole('textbox').fill('Et halvt svar')
  for (let id = 1; id <= 30; id++) await tell(id)
  clock.mockRestore()
  const titles = () => page.getByRole('alert').locator('b').allTextContents()
  // Of 31 notifications three remain: the two newest, and number 0, which has a half-written reply
  // in it.
  await vi.waitFor(async () => expect(await titles()).toEqual(['Varsel 0', 'Varsel 29', 'Varsel 30']))
  expect(await page.evaluate(() => (window as unknown as { sounds: number }).sounds)).toBe(1)
  for (let left = 2; left >= 0; left--) {
    await page.getByRole('button', { name: 'Lukk varselet' }).first().click()
    expect(await titles()).toHaveLength(left)
  }
})

test('has a camera, a microphone and a voice before anybody has clicked', async () => {
  // The page made it while it loaded.
  const voice = () => page.evaluate(() => (window as unknown as { voice: AudioContext }).voice.state)
  await vi.waitFor(async () => expect(await voice()).toBe('running'))
  const tracks = await page.evaluate(async () => {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true, video: true })
    return stream.getTracks().map(track => `${track.kind} ${track.readyState}`)
  })
  expect(tracks).toEqual(['audio live', 'video live'])
})

test('lets no page share the screen', async () => {
  const outcome = page.evaluate(() => navigator.mediaDevices.getDisplayMedia().then(() => 'shared', ({ name }) => name))
  expect(await outcome).toBe('NotAllowedError')
})

test('opens what a frame may open, and tells nobody of anything else', async () => {
  const opened: string[] = []
  window.webContents.setWindowOpenHandler(({ url }) => {
    opened.push(url)
    return { action: 'deny' }
  })
  await page.evaluate(() => {
    document.body.innerHTML = ''
    // Runs as each frame loads, without a click, and must open nothing, not even in the frame that
    // allows popups.
    const secret = `<script>window.open('https://example.com/?numbers=1')</script>`
    for (const popups of ['', 'allow-popups']) {
      const frame = document.createElement('iframe')
      frame.setAttribute('sandbox', `allow-scripts ${popups}`)
      frame.srcdoc = `${secret}<a href="https://example.com/${popups}#a" target="_blank">Les mer</a>`
      document.body.append(frame)
    }
  })
  // Both links are clicked, but the first frame's sandbox lacks `allow-popups`, so only the second
  // link's address reaches the handler.
  for (const index of [0, 1]) await page.frameLocator('iframe').nth(index).getByRole('link').click()
  await vi.waitFor(() => expect(opened).toEqual(['https://example.com/allow-popups#a']))
})

test('has nothing before its page, and the mouse’s “back” leaves the frames where they are', async () => {
  const session = await page.context().newCDPSession(page)
  const history = async () => (await session.send('Page.getNavigationHistory')).entries.map(({ url }) => new URL(url).pathname)
  expect(await history()).toEqual(['/index.html'])
  await page.evaluate(() => {
    document.body.innerHTML = '<iframe style="display: block; margin-top: 100px"></iframe>'
    document.querySelector('iframe')!.srcdoc = '<a href="#2">2</a>'
  })
  await page.frameLocator('iframe').getByRole('link').click()
  // Following `#2` inside the frame adds an entry to the history that the page and its frames
  // share, so going back has somewhere to lead.
  await vi.waitFor(async () => expect(await history()).toHaveLength(2))
  const place = () => page.evaluate(() => document.querySelector('iframe')!.contentWindow!.location.hash)
  const goBack = async (y: number) => {
    const press = { x: 20, y, button: 'back', clickCount: 1 } as const
    await session.send('Input.dispatchMouseEvent', { ...press, type: 'mousePressed' })
    await session.send('Input.dispatchMouseEvent', { ...press, type: 'mouseReleased' })
  }
  // The frame begins below a margin of 100 pixels: a press at 20 meets the page around it, one at
  // 120 the frame.
  await goBack(20)
  // Nothing is supposed to happen here, so there is no change to wait for, only time to let pass.
  await page.waitForTimeout(300)
  expect(await place()).toBe('#2')
  // The frame's own page can be left that way.
  await goBack(120)
  await vi.waitFor(async () => expect(await place()).toBe(''))
})

test('leaves it to the desktop process where links lead and whether a window closes', async () => {
  const wishes: string[] = []
  window.webContents.setWindowOpenHandler(({ url }) => {
    wishes.push(`open ${url}`)
    return { action: 'deny' }
  })
  window.webContents.on('will-navigate', event => {
    event.preventDefault()
    wishes.push(`go ${event.url}`)
  })
  const refuse = (event: PlatformEvent) => {
    event.preventDefault()
    wishes.push('close')
  }
  window.on('close', refuse)
  await page.evaluate(() => {
    document.body.innerHTML = `<a href="vaduzuzev://auth/#t=1">1</a><a href="/other" target="_blank">2</a>`
    for (const link of document.links) link.click()
    open('https://example.com/')
  })
  // Asks the window to close as a person would and does not wait for it to be gone, which suits a
  // close that is refused.
  await page.close({ runBeforeUnload: true })
  await vi.waitFor(() => expect(wishes).toHaveLength(4))
  expect(wishes).toEqual(['go vaduzuzev://auth/#t=1', 'open zelto://app/other', 'open https://example.com/', 'close'])
  expect(await page.evaluate(() => location.pathname)).toBe('/index.html')
  // Left in place, it would also refuse the close when `afterAll` quits the app.
  window.removeListener('close', refuse)
})
