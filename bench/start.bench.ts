/*
 * Times how long the built app takes from its start to the first conversation on the screen, and
 * sets that against the bare engine with an empty page. A workspace runs beside them for the whole
 * measurement, with its data in a temporary folder that also holds both profiles. The app is
 * started once to sign in; after that the two are started in turn and their medians compared. All
 * these starts go through timeTo, which connects over one debugging port and waits for the
 * program's end, so that two never run at once.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { startProgram } from '../e2e/support/programs.ts'
import { ENGINE_FLAGS, findEngine } from '../runtime/engine/chromium.ts'
import { ensureDisplay } from '../runtime/machine/display.ts'
import type { Measurement } from './measurement.ts'

const RUNS = 5
const PORT = 9741

/** From the start of the app until the person can press a conversation, beside the engine alone with an empty page. */
export default async function measure(): Promise<Measurement[]> {
  await ensureDisplay()
  const folder = mkdtempSync(join(tmpdir(), 'zelto-start-'))
  const data = join(folder, 'workspace')
  const workspace = await startProgram('build/workspace.js', ['--data', data], {}, /listens on port/)
  const startApp = () => start(process.execPath, ['build/chromium.js', `--user-data-dir=${join(folder, 'app')}`], data)
  const startBlank = () =>
    start(findEngine(process.env), [...ENGINE_FLAGS, `--user-data-dir=${join(folder, 'blank')}`, '--app=data:text/html,Tom side'])
  try {
    // The sign-in stays in the profile folder, which the app's later starts share. The time of
    // this start is thrown away.
    await timeTo(startApp, page => signIn(page, data))
    const app: number[] = []
    const blank: number[] = []
    for (let run = 0; run < RUNS; run++) {
      app.push(await timeTo(startApp, rows))
      blank.push(await timeTo(startBlank, text))
    }
    const [ours, floor] = [median(app), median(blank)]
    return [
      {
        what: 'start to a usable window, over 400 conversations',
        value: `${Math.round(ours)} ms, ${(ours / floor).toFixed(1)} times an empty page`,
        aim: 'at most 1.5 times',
        reached: ours <= 1.5 * floor,
      },
    ]
  } finally {
    // The workspace has its data in the folder, so it stops before the folder goes.
    await workspace.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}

// Looked for in each frame: Playwright's own waiting looks again after half a second only.
const rows = (page: Page) => page.waitForFunction(() => document.querySelector('[role=list][aria-label="Samtaler"] button'))
const text = (page: Page) => page.waitForFunction(() => document.body?.textContent === 'Tom side')

async function timeTo(start: () => ChildProcess, isThere: (page: Page) => Promise<unknown>): Promise<number> {
  // The clock starts before the program, so starting the process and connecting count too.
  const began = performance.now()
  const program = start()
  const page = await connect()
  await isThere(page)
  const took = performance.now() - began
  await page.context().browser()!.close()
  program.kill()
  // The next start needs the same port, and a later one the same profile, so the old process must
  // be gone.
  await once(program, 'exit')
  return took
}

async function connect(): Promise<Page> {
  for (;;) {
    // Until the port answers, the attempt fails and becomes null. It is tried again after 10 ms,
    // so the waiting adds little to the measured time.
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${PORT}`).catch(() => null)
    const context = browser?.contexts()[0]
    if (context) return context.pages()[0] ?? context.waitForEvent('page')
    await new Promise(done => setTimeout(done, 10))
  }
}

/** The person with the most conversations. */
async function signIn(page: Page, data: string): Promise<void> {
  const people = JSON.parse(readFileSync(join(data, 'people.json'), 'utf8')) as { email: string; password: string }[]
  const { email, password } = people[2]!
  await page.getByRole('button', { name: 'Flere innloggingsmåter' }).click()
  await page.getByRole('textbox', { name: 'E-post' }).fill(email)
  await page.getByLabel('Passord', { exact: true }).fill(password)
  await page.getByRole('button', { name: 'Logg inn' }).click()
  await rows(page)
  // The list is in the cache some moments after it was drawn.
  await page.waitForTimeout(2000)
}

/** Nothing else is switched on than when a person starts it. */
const start = (file: string, args: string[], workspace = '') =>
  spawn(file, [...args, `--remote-debugging-port=${PORT}`], { env: { ...process.env, ZELTO_WORKSPACE: workspace }, stdio: 'ignore' })

const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!
