/** What uploads to Files cost, from the picked file to the workspace's disk, through the whole app. */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, openSync, readFileSync, readSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { Agent, request } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { chooseOnDisk } from '../e2e/support/page.ts'
import { startProgram } from '../e2e/support/programs.ts'
import { ensureDisplay } from '../runtime/machine/display.ts'
import type { Measurement } from './measurement.ts'

/**
 * Runs the workspace server and the desktop app as programs, signs in through the page, and
 * measures how often components draw during five uploads, how fast 1 GB gets through the app, and
 * how much the processes on the way grow meanwhile. A client that speaks HTTPS to the workspace
 * sets the rate to compare with, and its list of titles tells when an upload from the page has
 * arrived. One temporary folder holds the data, the profile and the files to send, and its path
 * also marks the processes to be weighed. The sign-in and the tab with the files must come before
 * the first choice of files.
 */
const PORT = 9743
const MB = 2 ** 20
/**
 * 1,073,741,824 bytes. The limit for memory is a tenth of it, shown as 102 MB.
 */
const LARGE = 1024 * MB
const ROUNDS = 2

export default async function measureUploads(): Promise<Measurement[]> {
  await ensureDisplay()
  const folder = mkdtempSync(join(tmpdir(), 'zelto-uploads-'))
  const data = join(folder, 'workspace')
  const workspace = await startProgram('build/workspace.js', ['--data', data], {}, /listens on port/)
  // The profile lies in the folder so that its path stands on the command line, where watchMemory
  // looks for it.
  const args = [`--user-data-dir=${join(folder, 'app')}`, `--remote-debugging-port=${PORT}`]
  const app = await startProgram('build/chromium.js', args, { ZELTO_WORKSPACE: data })
  try {
    const page = await connect(PORT)
    const client = await createClient(data)
    await signIn(page, client.person)
    await page.getByRole('tab', { name: 'Filer' }).click()
    await page.getByRole('button', { name: 'Last opp', exact: true }).waitFor()
    const rows = [await uploadFive(page, folder, client)]

    const large = emptyFile(folder, 'stor.bin', LARGE)
    // Infinity loses to the first time measured, and after that the faster round counts for either
    // way.
    let [direct, through] = [Infinity, Infinity]
    let growth: Record<string, number> = {}
    for (let round = 0; round < ROUNDS; round += 1) {
      direct = Math.min(direct, await client.upload(large, LARGE))
      // The baseline is taken after the direct upload, so what that one left in the server's
      // memory is not counted as growth.
      const watched = watchMemory(folder)
      through = Math.min(through, await uploadThroughApp(large, client))
      growth = watched()
    }
    const rate = (seconds: number) => `${Math.round(LARGE / MB / seconds)} MB/s`
    // Both times are for the same bytes, so their quotient is that of the rates. With 8 s direct
    // and 10 s through the app the share is 0.80, shown as 102 MB/s of 128 MB/s, which just
    // reaches the aim.
    const share = direct / through
    const most = Math.max(...Object.values(growth))
    rows.push({
      what: 'upload of 1 GB through the app',
      value: `${share.toFixed(2)} of the direct rate (${rate(through)} of ${rate(direct)})`,
      aim: 'at least 0.8',
      reached: share >= 0.8,
    }, {
      what: 'memory that it takes',
      value: Object.entries(growth).map(([name, bytes]) => `${name} ${Math.round(bytes / MB)} MB`).join(', '),
      aim: `under ${Math.round(LARGE / 10 / MB)} MB each`,
      reached: most < LARGE / 10,
    })
    return rows
  } finally {
    // The folder goes last, since both programs keep their data in it.
    await app.stop()
    await workspace.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}

/** How often the page draws while several files are on their way. */
async function uploadFive(page: Page, folder: string, client: Client): Promise<Measurement> {
  const files = [1, 2, 3, 4, 5].map(number => emptyFile(folder, `film-${number}.bin`, 24 * MB))
  await page.evaluate(() => {
    // The counts hang on the window because the later evaluate shares no variables with this one.
    const noted = Object.assign(window, { drawn: {} as Record<string, number>, most: 0 })
    let [frame, inFrame] = [-1, 0]
    window.__zeltoRenderProbe = name => {
      noted.drawn[name] = (noted.drawn[name] ?? 0) + 1
      if (name !== 'Transfers') return
      // The timeline's time stands still within a frame, so equal values mean the same frame.
      // Draws at 100, 100 and 116 make inFrame 1, 2 and 1, and most stays at 2.
      const now = Number(document.timeline.currentTime)
      inFrame = now === frame ? inFrame + 1 : 1
      frame = now
      noted.most = Math.max(noted.most, inFrame)
    }
  })
  await choose(page, files)
  // The workspace's own list decides, not what the page shows. The pause after it lets the last
  // drawings be counted.
  await client.waitFor(found => found.filter(title => title.startsWith('film-')).length === files.length)
  await page.waitForTimeout(500)
  const { drawn, most } = await page.evaluate(() => {
    const { drawn, most } = window as unknown as { drawn: Record<string, number>; most: number }
    return { drawn, most }
  })
  // Everything but the transfer figures is summed up. For five files the aim allows 2 * 5 = 10 of
  // these.
  const others = Object.entries(drawn).filter(([name]) => name !== 'Transfers').reduce((sum, [, count]) => sum + count, 0)
  return {
    what: 'five uploads at once',
    value: `their figures drawn ${drawn['Transfers']} times, ${most} in a frame at most, and ${others} rows`,
    aim: '1, and the rows of the new documents: twice, since the room has news',
    reached: most === 1 && others <= 2 * files.length,
  }
}

/** A driver on the page makes uploads slow, so nobody is connected to it meanwhile. */
async function uploadThroughApp(file: string, client: Client): Promise<number> {
  // Each round sends the same file, so from the second on its title may already be there. Only a
  // longer list tells that this upload is done.
  const before = (await client.titles()).length
  const page = await connect(PORT)
  const began = performance.now()
  await choose(page, [file])
  // Closing a browser that was reached over CDP only drops the connection. The app and its upload
  // run on, and the next round connects again.
  await page.context().browser()!.close()
  await client.waitFor(titles => titles.length > before)
  return (performance.now() - began) / 1000
}

async function choose(page: Page, files: string[]): Promise<void> {
  // The wait begins before the click, or a chooser that opens at once would be missed.
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Last opp', exact: true }).click()
  await chooseOnDisk(await chooser, files)
}

type Client = Awaited<ReturnType<typeof createClient>>

/** Talks to the workspace without the app. */
async function createClient(data: string) {
  const { port } = JSON.parse(readFileSync(join(data, 'server.json'), 'utf8')) as { port: number }
  const [person] = JSON.parse(readFileSync(join(data, 'people.json'), 'utf8')) as [{ email: string; password: string }]
  // With keepAlive the pieces of an upload, sent one after another, can share a connection instead
  // of each paying for a TLS handshake.
  const agent = new Agent({ keepAlive: true, rejectUnauthorized: false })
  let cookie = ''
  const call = (method: string, path: string, body?: string | Uint8Array, headers: Record<string, string> = {}) =>
    new Promise<any>((done, fail) => {
      // The connection goes to the loopback address while the host header names the site. The
      // caller's headers come last and win over these two.
      const all = { host: 'stage.zelto.localhost', cookie, ...headers }
      const sent = request({ host: '127.0.0.1', port, agent, method, path, headers: all }, async response => {
        // Only name and value of the first cookie are kept, so "a=1; Path=/" becomes "a=1". An
        // answer without a cookie leaves the old one in place.
        cookie = response.headers['set-cookie']?.[0]?.split(';')[0] ?? cookie
        done(JSON.parse(Buffer.concat(await response.toArray()).toString()))
      })
      sent.on('error', fail)
      sent.end(body)
    })
  const json = { 'content-type': 'application/json' }
  // These calls run strictly in turn: the token goes into the form, and a cookie set by one answer
  // goes out with the next call.
  const { csrfToken } = await call('GET', '/api/auth/csrf')
  const form = new URLSearchParams({ csrfToken, ...person }).toString()
  await call('POST', '/api/auth/callback/password', form, { 'content-type': 'application/x-www-form-urlencoded' })
  const { spaces } = await call('GET', '/api/drive/spaces')
  const room = `/api/drive/spaces/${spaces.find((space: { name: string }) => space.name === 'Mine filer').space_id}`

  const titles = async (): Promise<string[]> =>
    (await call('GET', `${room}/files`)).files.map((file: { title: string }) => file.title)
  return {
    person,
    titles,
    async waitFor(isThere: (titles: string[]) => boolean) {
      // Asks again 50 ms after each answer, so a measured time can come out longer by that pause
      // and one call.
      while (!isThere(await titles())) await new Promise(done => setTimeout(done, 50))
    },
    /** As the app does it: piece by piece. Answers the seconds. */
    async upload(file: string, size: number): Promise<number> {
      const began = performance.now()
      const about = JSON.stringify({ filename: 'direkte.bin', mime_type: 'application/octet-stream', byte_size: size })
      // The clock has moved on by the next round, so its key differs and the upload is not taken
      // for a repeat of the one before.
      const key = String(began)
      const { upload_id: id, chunk_size: chunk } = await call('POST', `${room}/uploads`, about, { ...json, 'idempotency-key': key })
      const source = openSync(file, 'r')
      const piece = Buffer.alloc(chunk)
      for (let at = 0; at < size; at += chunk) {
        const length = readSync(source, piece, 0, chunk, at)
        // The range includes its last byte, hence the minus one. A file of 10 bytes in pieces of 4
        // gives 0-3, 4-7 and 8-9, the last with a length of 2.
        const range = { 'content-range': `bytes ${at}-${at + length - 1}/${size}`, 'content-length': String(length) }
        // A short last read leaves old bytes at the end of the buffer, which subarray cuts off.
        // The call is awaited because the next read overwrites the same buffer.
        await call('PUT', `/api/drive/uploads/${id}`, piece.subarray(0, length), range)
      }
      await call('POST', `/api/drive/uploads/${id}/complete`, '{}', json)
      return (performance.now() - began) / 1000
    },
  }
}

/** Answers how much each of the three processes on the way has grown since. */
function watchMemory(folder: string): () => Record<string, number> {
  const read = () => {
    const sizes: Record<string, number> = {}
    // ps gives the resident size in kilobytes at the start of each line, so parseInt stops before
    // the command and the result is multiplied by 1024.
    for (const line of execFileSync('ps', ['-eo', 'rss,args'], { encoding: 'utf8' }).split('\n')) {
      if (!line.includes(folder)) continue
      // Whatever is neither server nor desktop falls to "page", and the next line drops those that
      // are not renderers.
      const name = line.includes('workspace.js') ? 'server' : line.includes('chromium.js') ? 'desktop' : 'page'
      if (name === 'page' && !line.includes('--type=renderer')) continue
      // The largest renderer draws the app.
      sizes[name] = Math.max(sizes[name] ?? 0, Number.parseInt(line, 10) * 1024)
    }
    return sizes
  }
  const before = read()
  const growth: Record<string, number> = {}
  const look = () => {
    for (const [name, size] of Object.entries(read())) {
      // Keeps the highest growth seen. From 200 MB before, readings of 230, 260 and 240 leave 60
      // MB, and a process that shrinks stays at 0.
      growth[name] = Math.max(growth[name] ?? 0, size - (before[name] ?? size))
    }
  }
  const timer = setInterval(look, 250)
  // The caller has to call this, as it also stops the timer. A peak between two looks, 250 ms
  // apart, goes unseen.
  return () => {
    clearInterval(timer)
    return growth
  }
}

function emptyFile(folder: string, name: string, size: number): string {
  const file = join(folder, name)
  writeFileSync(file, '')
  // Lengthens the empty file with zero bytes, so this process never has to hold or write the
  // contents.
  truncateSync(file, size)
  return file
}

async function connect(port: number): Promise<Page> {
  for (;;) {
    // The app may not listen yet. A failed attempt becomes null, and the loop tries again after 20
    // ms.
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => null)
    const context = browser?.contexts()[0]
    if (context) return context.pages()[0] ?? context.waitForEvent('page')
    await new Promise(done => setTimeout(done, 20))
  }
}

async function signIn(page: Page, { email, password }: { email: string; password: string }): Promise<void> {
  await page.getByRole('button', { name: 'Flere innloggingsmåter' }).click()
  await page.getByRole('textbox', { name: 'E-post' }).fill(email)
  // A password field has no textbox role, so it is found by its label.
  await page.getByLabel('Passord', { exact: true }).fill(password)
  await page.getByRole('button', { name: 'Logg inn' }).click()
}
