/** How soon people see each other, and what somebody else's words cost the pictures. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { createServer } from 'vite'
import type { Person } from '../e2e/support/app.ts'
import { openConversation, press } from '../e2e/support/page.ts'
import { startProgram, type Program } from '../e2e/support/programs.ts'
import { findEngine } from '../runtime/engine/chromium.ts'
import { ensureDisplay } from '../runtime/machine/display.ts'
import type { Measurement } from './measurement.ts'

const RUNS = 5
const PORT = 9751

export default async function measureMeetings(): Promise<Measurement[]> {
  return [await measureFirstPicture(), await measureTiles()]
}

/** From joining a room to the first foreign picture, beside a bare pair of connections in the same page. */
async function measureFirstPicture(): Promise<Measurement> {
  await ensureDisplay()
  const folder = mkdtempSync(join(tmpdir(), 'zelto-meetings-'))
  const data = join(folder, 'workspace')
  const workspace = await startProgram('build/workspace.js', ['--data', data], {}, /listens on port/)
  const people = JSON.parse(readFileSync(join(data, 'people.json'), 'utf8')) as Person[]
  const apps = await Promise.all(people.slice(0, 2).map((person, index) => openApp(person, folder, PORT + index)))
  const [ingrid, jonas] = apps.map(app => app.page) as [Page, Page]
  try {
    await openConversation(ingrid, 'Jonas Berg')
    const times: { ours: number; bare: number }[] = []
    for (let run = 0; run < RUNS; run++) {
      await press(ingrid, 'Videosamtale')
      await ingrid.waitForFunction(() => [...document.querySelectorAll('video')].some(video => video.currentTime > 0))
      await press(jonas, 'Med lyd')
      const ours = await jonas.evaluate(firstPicture)
      await press(jonas, 'Forlat møtet')
      await press(ingrid, 'Avslutt møtet')
      times.push({ ours, bare: await jonas.evaluate(barePair) })
    }
    const [ours, bare] = [median(times.map(time => time.ours)), median(times.map(time => time.bare))]
    return {
      what: 'joining a meeting until the first foreign picture',
      value: `${Math.round(ours)} ms, ${(ours / bare).toFixed(1)} times a bare pair of connections`,
      aim: 'at most 2.5 times',
      reached: ours <= 2.5 * bare,
    }
  } finally {
    await Promise.all(apps.map(app => app.program.stop()))
    await workspace.stop()
    rmSync(folder, { recursive: true, force: true })
  }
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
  await page.getByRole('button', { name: 'Flere innloggingsmåter' }).click()
  await page.getByRole('textbox', { name: 'E-post' }).fill(email)
  await page.getByLabel('Passord', { exact: true }).fill(password)
  await page.getByRole('button', { name: 'Logg inn' }).click()
  await page.getByRole('list', { name: 'Samtaler' }).waitFor()
  // The media room begins with its socket.
  await page.evaluate(() => {
    window.WebSocket = class extends WebSocket {
      constructor(url: string | URL, protocols?: string | string[]) {
        performance.mark('joining')
        super(url, protocols)
      }
    }
  })
  return { page, program }
}

async function connect(port: number): Promise<Page> {
  for (;;) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => null)
    const page = browser?.contexts()[0]?.pages()[0]
    if (page) return page
    await new Promise(done => setTimeout(done, 50))
  }
}

/** Runs in the page. */
async function firstPicture(): Promise<number> {
  while (![...document.querySelectorAll('video')].some(video => video.videoWidth > 0)) {
    await new Promise(done => setTimeout(done, 2))
  }
  return performance.now() - performance.getEntriesByName('joining').at(-1)!.startTime
}

/** Runs in the page. */
async function barePair(): Promise<number> {
  const camera = await navigator.mediaDevices.getUserMedia({ video: true })
  const began = performance.now()
  const [from, to] = [new RTCPeerConnection(), new RTCPeerConnection()]
  from.onicecandidate = ({ candidate }) => void to.addIceCandidate(candidate ?? undefined)
  to.onicecandidate = ({ candidate }) => void from.addIceCandidate(candidate ?? undefined)
  const video = document.createElement('video')
  video.muted = true
  to.ontrack = ({ track }) => {
    video.srcObject = new MediaStream([track])
    void video.play()
  }
  for (const track of camera.getTracks()) from.addTrack(track, camera)
  await from.setLocalDescription()
  await to.setRemoteDescription(from.localDescription!)
  await to.setLocalDescription()
  await from.setRemoteDescription(to.localDescription!)
  while (video.videoWidth === 0) await new Promise(done => setTimeout(done, 2))
  const took = performance.now() - began
  for (const connection of [from, to]) connection.close()
  for (const track of camera.getTracks()) track.stop()
  return took
}

/** How many pictures are drawn again when one of the others writes, reacts and raises a hand. */
async function measureTiles(): Promise<Measurement> {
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

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!
