/** How soon people see each other, and what somebody else's words cost the pictures. */
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { createServer } from 'vite'
import type { Person } from '../e2e/support/app.ts'
import { openConversation, press } from '../e2e/support/page.ts'
import { startProgram, type Program } from '../e2e/support/programs.ts'
import { ENGINE_FLAGS, findEngine } from '../runtime/engine/chromium.ts'
import { ensureDisplay } from '../runtime/machine/display.ts'
import type { Measurement } from './measurement.ts'

/**
 * An odd number, so that the median is a run that really took place.
 */
const RUNS = 3
/**
 * The first of two neighbouring ports: each app is steered through its own, 9751 and 9752.
 */
const PORT = 9751

export default async function measureMeetings(): Promise<Measurement[]> {
  // The first measurement has stopped its programs before the second starts its server and
  // browser, so they don't compete for the machine.
  return [...(await measureFirstPicture()), await measureTiles()]
}

/**
 * From joining to the first foreign picture: in the media room alone, beside a bare pair of connections in the same page,
 * and from the press of a button, which also opens the meeting's window.
 */
async function measureFirstPicture(): Promise<Measurement[]> {
  await ensureDisplay()
  const folder = mkdtempSync(join(tmpdir(), 'zelto-meetings-'))
  const data = join(folder, 'workspace')
  const workspace = await startProgram('build/workspace.js', ['--data', data], {}, /listens on port/)
  const people = JSON.parse(readFileSync(join(data, 'people.json'), 'utf8')) as Person[]
  // Relies on the order in people.json: the first person looks up the conversation with Jonas
  // Berg, so the second has to be him.
  const apps = await Promise.all(people.slice(0, 2).map((person, index) => openApp(person, folder, PORT + index)))
  const [ingrid, jonas] = apps.map(app => app.page) as [Page, Page]
  try {
    await openConversation(ingrid, 'Jonas Berg')
    const times: { pressed: number; first: number; joined: number; bare: number; blank: number }[] = []
    for (let run = 0; run < RUNS; run++) {
      // Waiting starts before the call does, since an event that fires before anybody listens is
      // lost.
      const opening = meetingWindow(jonas)
      // Returns only when a picture moves in the caller's own window, so her start is not part of
      // the time measured for the one who answers.
      const endFirst = await startCall(ingrid)
      const began = await answer(jonas)
      const room = await opening
      const { joined: first, at } = await room.evaluate(firstPicture)
      await endFirst()
      // firstPicture is content with any video that has a size. One left over from the first
      // meeting would end the second measurement at once.
      await room.waitForFunction(() => document.querySelector('video') === null)
      // The next meeting comes into the same window, where everything has run before.
      const endSecond = await startCall(ingrid)
      await answer(jonas)
      const { joined } = await room.evaluate(firstPicture)
      const bare = await room.evaluate(barePair)
      // The other one's pictures go on meanwhile, as they did when the window above opened.
      const blank = await blankWindow(jonas, join(folder, people[1]!.email))
      // The wait for the closing window stands before the press, so the event can't slip past.
      await Promise.all([room.waitForEvent('close'), press(jonas, 'Forlat'), endSecond()])
      times.push({ pressed: at - began, first, joined, bare, blank })
    }
    // Takes the middle run for each number on its own: 900, 1400 and 1000 ms give 1000, and one
    // slow run doesn't spoil the result.
    const typical = (name: keyof (typeof times)[number]) => median(times.map(time => time[name]))
    const [joined, bare, pressed] = [typical('joined'), typical('bare'), typical('pressed')]
    // What a new window can't avoid: opening at all, and joining with nothing run before. With 300
    // ms for the one and 700 ms for the other, the press may take up to 1500 ms.
    const floor = typical('blank') + typical('first')
    return [
      {
        what: 'joining a meeting until the first foreign picture',
        value: `${Math.round(joined)} ms, ${(joined / bare).toFixed(1)} times a bare pair of connections`,
        aim: 'at most 2.5 times',
        reached: joined <= 2.5 * bare,
      },
      {
        what: 'answering a call until the first foreign picture in a new window',
        value: `${Math.round(pressed)} ms, ${(pressed / floor).toFixed(1)} times a blank window and the joining in it`,
        aim: 'at most 1.5 times',
        reached: pressed <= 1.5 * floor,
      },
    ]
  } finally {
    // The apps stop before the workspace they talk to, and the folder goes last, as all of them
    // keep their data in it. The retries help when a file is still held for a moment.
    await Promise.all(apps.map(app => app.program.stop()))
    await workspace.stop()
    await rm(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}

/** Answers how to leave it. */
async function startCall(page: Page): Promise<() => Promise<unknown>> {
  const opening = meetingWindow(page)
  await press(page, 'Videosamtale')
  const room = await opening
  await room.waitForFunction(() => [...document.querySelectorAll('video')].some(video => video.currentTime > 0))
  return () => Promise.all([room.waitForEvent('close'), press(page, 'Forlat')])
}

/** Answers when the button was pressed. */
async function answer(page: Page): Promise<number> {
  const button = page.getByRole('button', { name: 'Med lyd' })
  await button.waitFor()
  // Reads the clock in the page right before the click, so that neither the wait for the button
  // nor the way to the page counts. It is the wall clock, because firstPicture reads its end in
  // another window, where performance.now() starts from another zero.
  return button.evaluate((element: HTMLElement) => {
    const now = Date.now()
    element.click()
    return now
  })
}

/**
 * Takes the next window that opens in this app, whichever it is, and then insists on the call's
 * address. Call it before the press that opens the window.
 */
const meetingWindow = async (page: Page) => {
  const room = await page.context().waitForEvent('page', { timeout: 60_000 })
  await room.waitForURL('**/call.html')
  return room
}

/** How long the running engine takes to open a window with nothing in it. */
async function blankWindow(page: Page, profile: string): Promise<number> {
  const opened = page.context().waitForEvent('page')
  const began = Date.now()
  const engine = join(profile, 'Engine')
  const flags = [...ENGINE_FLAGS, `--user-data-dir=${engine}`, `--disk-cache-dir=${engine}`]
  spawn(findEngine(process.env), [...flags, '--app=data:text/html,'], { stdio: 'ignore' })
  await opened
  return Date.now() - began
}

type App = { page: Page; program: Program }

async function openApp({ email, password }: Person, folder: string, port: number): Promise<App> {
  const program = await startProgram(
    'build/chromium.js',
    [`--user-data-dir=${join(folder, email)}`, `--remote-debugging-port=${port}`, '--use-fake-device-for-media-stream'],
    { ZELTO_WORKSPACE: join(folder, 'workspace') },
  )
  const page = await connect(port)
  page.setDefaultTimeout(60_000)
  // The media room begins with its socket.
  await page.context().addInitScript(() => {
    window.WebSocket = class extends WebSocket {
      constructor(url: string | URL, protocols?: string | string[]) {
        performance.mark('joining')
        super(url, protocols)
      }
    }
  })
  await page.getByRole('button', { name: 'Flere innloggingsmåter' }).click()
  await page.getByRole('textbox', { name: 'E-post' }).fill(email)
  await page.getByLabel('Passord', { exact: true }).fill(password)
  await page.getByRole('button', { name: 'Logg inn' }).click()
  await page.getByRole('list', { name: 'Samtaler' }).waitFor()
  return { page, program }
}

/**
 * The port refuses connections until the engine is up, and there may be no page yet even then.
 * Both cases lead to another try after 50 ms, without a limit.
 */
async function connect(port: number): Promise<Page> {
  for (;;) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => null)
    const page = browser?.contexts()[0]?.pages()[0]
    if (page) return page
    await new Promise(done => setTimeout(done, 50))
  }
}

/** Runs in the page. */
async function firstPicture(): Promise<{ joined: number; at: number }> {
  while (![...document.querySelectorAll('video')].some(video => video.videoWidth > 0)) {
    await new Promise(done => setTimeout(done, 2))
  }
  return { joined: performance.now() - performance.getEntriesByName('joining').at(-1)!.startTime, at: Date.now() }
}

/** Runs in the page. */
async function barePair(): Promise<number> {
  // The camera is opened before the clock starts, so its start is not part of the time.
  const camera = await navigator.mediaDevices.getUserMedia({ video: true })
  const began = performance.now()
  const [from, to] = [new RTCPeerConnection(), new RTCPeerConnection()]
  // Each side hands its candidates straight to the other, with no server between them. The null at
  // the end becomes undefined, which tells the other side that no more will come.
  from.onicecandidate = ({ candidate }) => void to.addIceCandidate(candidate ?? undefined)
  to.onicecandidate = ({ candidate }) => void from.addIceCandidate(candidate ?? undefined)
  const video = document.createElement('video')
  // Browsers let a muted video play without a gesture by the user.
  video.muted = true
  to.ontrack = ({ track }) => {
    video.srcObject = new MediaStream([track])
    void video.play()
  }
  for (const track of camera.getTracks()) from.addTrack(track, camera)
  // Without an argument the engine writes the description that fits its state: an offer here, and
  // an answer for the other side, but only once that side knows the offer. The four steps can't be
  // swapped.
  await from.setLocalDescription()
  await to.setRemoteDescription(from.localDescription!)
  await to.setLocalDescription()
  await from.setRemoteDescription(to.localDescription!)
  while (video.videoWidth === 0) await new Promise(done => setTimeout(done, 2))
  const took = performance.now() - began
  // Frees the connections and the camera, so that the next run and the meeting beside it don't
  // carry this load.
  for (const connection of [from, to]) connection.close()
  for (const track of camera.getTracks()) track.stop()
  return took
}

/** How many pictures are drawn again when one of the others writes, reacts and raises a hand. */
async function measureTiles(): Promise<Measurement> {
  // Port 0 lets the system pick a free one, so the address is read from the server afterwards.
  // Without reloading or watching, a changed file can't draw the tiles anew in the middle of the
  // count.
  const server = await createServer({
    root: 'chat-ui/gallery',
    cacheDir: 'node_modules/.vite-gallery',
    logLevel: 'error',
    server: { port: 0, hmr: false, watch: null },
  })
  await server.listen()
  const browser = await chromium.launch({ executablePath: findEngine(process.env) })
  try {
    const page = await browser.newPage()
    await page.goto(`${server.resolvedUrls!.local[0]}?meeting=ten`)
    await page.getByRole('toolbar').waitFor()
    const drawn = await page.evaluate(async () => {
      let tiles = 0
      window.__zeltoRenderProbe = component => (tiles += Number(component === 'ParticipantTile'))
      // Starts the count at zero, hands in a signal as if participant u:3 had sent it, and answers
      // how many tiles were drawn within 200 ms. All calls share the one counter, so they must run
      // one after another.
      const say = async (signal: object) => {
        tiles = 0
        window.inCall!.onFrame(new TextEncoder().encode(JSON.stringify(signal)), { identity: 'u:3', name: 'Emil' })
        await new Promise(done => setTimeout(done, 200))
        return tiles
      }
      const others = (await say({ t: 'chat', id: '1', text: 'Hei' })) + (await say({ t: 'react', emoji: '🎉' }))
      // Development pages draw everything twice, here the one whose hand it is.
      return others + Math.max(0, (await say({ t: 'hand', up: true })) - 2)
    })
    return {
      what: 'other pictures drawn for a chat line, a reaction and a raised hand among ten people',
      value: String(drawn),
      aim: '0',
      reached: drawn === 0,
    }
  } finally {
    await browser.close()
    await server.close()
  }
}

/**
 * Sorts a copy, by number and not as text. Three values give the one at index 1, an even number of
 * them the upper of the middle two. The list must not be empty.
 */
const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
