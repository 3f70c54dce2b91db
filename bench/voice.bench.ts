/** How soon the workspace hears what somebody says to the assistant. */
import { mkdtempSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import type { Person } from '../e2e/support/app.ts'
import { microphoneThatHears } from '../e2e/support/microphone.ts'
import { press } from '../e2e/support/page.ts'
import { startProgram } from '../e2e/support/programs.ts'
import { ensureDisplay } from '../runtime/machine/display.ts'
import type { Measurement } from './measurement.ts'

/**
 * Starts the workspace and the app with a prepared microphone, lets the page take in 400 chunks of
 * sound and works out how long they need to reach the workspace. The page notes when each chunk
 * comes from the audio thread, the workspace tells when it heard each, and the two lists are
 * paired by index. The noting must be in place before the assistant begins to listen, because it
 * replaces the class whose nodes deliver the sound.
 */
const PORT = 9761
const CHUNK_MS = 40
const CHUNKS = 400
/**
 * The neighbours that help to tell when a chunk was ready: up to 12 before it and 11 after. Each
 * gives its own time less 40 ms for every place it comes later, and the earliest guess wins. If
 * chunks 20 and 21 are noted at 1000 and 1010 ms, chunk 21 puts chunk 20 at 970.
 */
const AROUND = 12

export default async function measureVoice(): Promise<Measurement[]> {
  await ensureDisplay()
  const folder = mkdtempSync(join(tmpdir(), 'zelto-voice-'))
  const data = join(folder, 'workspace')
  const workspace = await startProgram('build/workspace.js', ['--data', data], {}, /listens on port/)
  const app = await startProgram(
    'build/chromium.js',
    [`--user-data-dir=${join(folder, 'profile')}`, `--remote-debugging-port=${PORT}`],
    { ZELTO_WORKSPACE: data, ...microphoneThatHears(folder, [120, 0]) },
  )
  try {
    const page = await connect()
    const [person] = JSON.parse(readFileSync(join(data, 'people.json'), 'utf8')) as Person[]
    await page.getByRole('button', { name: 'Flere innloggingsmåter' }).click()
    await page.getByRole('textbox', { name: 'E-post' }).fill(person!.email)
    await page.getByLabel('Passord', { exact: true }).fill(person!.password)
    await page.getByRole('button', { name: 'Logg inn' }).click()
    await page.getByRole('list', { name: 'Samtaler' }).waitFor()
    await page.getByText('Solbakken Bakeri').first().waitFor()
    await press(page, 'Åpne Nuvra')
    await page.evaluate(noteChunks)
    await press(page, 'Snakk med Nuvra')
    // 400 chunks of 40 ms take about 16 seconds. Those past the 400th are not judged, but serve as
    // neighbours for the last ones.
    await page.waitForFunction(count => (window as { chunks?: number[] }).chunks!.length > count, CHUNKS)
    const posted = await page.evaluate(() => (window as { chunks?: number[] }).chunks!)
    const { control } = JSON.parse(readFileSync(join(data, 'server.json'), 'utf8')) as { control: number }
    const answer = await fetch(`http://127.0.0.1:${control}/voice`, { method: 'POST', body: '{}' })
    const { heardAt } = (await answer.json()) as { heardAt: number[] }

    // The audio thread has them ready by the clock, whenever the page gets round to them; that clock may drift a little.
    const readyAt = posted.map((_, index) =>
      Math.min(...posted.slice(Math.max(0, index - AROUND), index + AROUND).map((at, near) => at - (near - Math.min(index, AROUND)) * CHUNK_MS)))
    const late = heardAt.slice(0, CHUNKS).map((at, index) => at - readyAt[index]!).sort((a, b) => a - b)
    // Of 400 sorted delays this takes the one at index 380, so the 19 after it do not count.
    const most = late[Math.floor(late.length * 0.95)]!
    return [{
      what: 'a chunk of sound from the microphone to the workspace',
      value: `${(most / CHUNK_MS).toFixed(2)} of its own length (${most.toFixed(0)} ms, 95th percentile)`,
      aim: 'less than 0.5',
      reached: most < CHUNK_MS / 2,
    }]
  } finally {
    await app.stop()
    await workspace.stop()
    // Processes that are just ending may still touch the folder, so a removal that fails for that
    // is tried again.
    await rm(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}

/**
 * Runs inside the page, so it can use neither the constants nor the imports up here.
 */
function noteChunks() {
  const chunks: number[] = []
  Object.assign(window, { chunks })
  // The parent class is looked up before the assignment, so it is still the browser's own. Nodes
  // made earlier are not noted.
  window.AudioWorkletNode = class extends AudioWorkletNode {
    constructor(context: BaseAudioContext, name: string, options?: AudioWorkletNodeOptions) {
      super(context, name, options)
      // A listener beside the page's own handler leaves that one in place. It does not start the
      // port, which takes onmessage or start().
      this.port.addEventListener('message', ({ data }) => {
        // Other messages are left out, as one extra entry would shift the pairing by index. Time
        // origin plus now gives milliseconds since the epoch, which another process can be
        // compared with.
        if (data instanceof ArrayBuffer) chunks.push(performance.timeOrigin + performance.now())
      })
    }
  }
}

async function connect(): Promise<Page> {
  const end = Date.now() + 20_000
  for (;;) {
    try {
      // A browser without a context yet makes the following line throw, and that is tried again
      // like a refused connection, until 20 seconds are over.
      const context = (await chromium.connectOverCDP(`http://127.0.0.1:${PORT}`)).contexts()[0]!
      return context.pages()[0] ?? (await context.waitForEvent('page'))
    } catch (error) {
      if (Date.now() > end) throw error
      await new Promise(done => setTimeout(done, 100))
    }
  }
}
