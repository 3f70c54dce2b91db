/** The real app, driven as a person drives it: desktop process, proxy, engine and local workspace. */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'
import { test as base, vi } from 'vitest'
import type { Fault } from '../../workspace-server/core/faults.ts'
import { microphoneThatHears } from './microphone.ts'
import { startProgram } from './programs.ts'

export type Person = { name: string; email: string; password: string; phone: string; companies: string[] }

export type App = {
  page: Page
  profile: string
  /** What the desktop process has logged. */
  log(): string
  close(signal?: NodeJS.Signals): Promise<void>
}

type Launch = {
  profile?: string
  /** A link that the app is started with. */
  link?: string
  /** The person's home folder, for what the app writes there. */
  home?: string
  /** Has a test picture and a tone in place of camera and microphone. */
  testPicture?: boolean
  /** What the microphone hears: seconds of silence, of a voice, of silence, and so on. */
  hears?: readonly number[]
}

type Fixtures = {
  /** The data folder of the test's own workspace: what one test reads, writes or breaks is nothing to the next. */
  workspace: string
  openApp: (options?: Launch) => Promise<App>
}

let workspace = ''

/** `openApp` starts the app on a profile of its own. A failed test leaves pictures and logs in `e2e/failures`. */
export const test = base.extend<Fixtures>({
  workspace: [
    // oxlint-disable-next-line no-empty-pattern -- Vitest reads from this pattern which fixtures are needed.
    async ({}, provide) => {
      workspace = mkdtempSync(join(tmpdir(), 'zelto-workspace-'))
      const program = await startProgram('build/workspace.js', ['--data', workspace], {}, /listens on port/)
      await provide(workspace)
      await program.stop()
      await rm(workspace, { recursive: true, force: true })
    },
    { auto: true },
  ],
  openApp: async ({ task }, provide) => {
    const apps: App[] = []
    const folders: string[] = []
    await provide(async ({ profile = newFolder(folders), link, home, testPicture, hears } = {}) => {
      const args = [link ?? '', testPicture ? '--use-fake-device-for-media-stream' : '']
      const environment = { ...(home && { HOME: home }), ...(hears && microphoneThatHears(profile, hears)) }
      const app = await openApp(profile, args, environment)
      apps.push(app)
      return app
    })
    if (task.result?.state === 'fail') {
      await Promise.all(apps.map((app, index) => keepTraces(app, `${task.name} ${index + 1}`)))
    }
    await Promise.all(apps.map(app => app.close()))
    // The engine's last process may still be writing.
    for (const folder of folders) await rm(folder, { recursive: true, force: true, maxRetries: 10 })
  },
})

export function people(): Person[] {
  return JSON.parse(readFileSync(join(workspace, 'people.json'), 'utf8')) as Person[]
}

/** Makes the workspace misbehave; answers how to end that. */
export async function fault(rule: Fault) {
  await control('/faults', rule)
  return () => fetch(controlAddress('/faults'), { method: 'DELETE' })
}

/** Rings somebody as a colleague who has no app open. */
export const call = (from: Person, to: Person) => control('/calls', { from: from.email, to: to.email })

/** Takes somebody's line to the meetings away for a while. */
export const cutLine = ({ email }: Person, seconds: number) => control('/media/cut', { email, seconds })

const control = (path: string, body: object) =>
  fetch(controlAddress(path), {
    method: 'POST',
    body: JSON.stringify(body),
    headers: { 'content-type': 'application/json' },
  })

function controlAddress(path: string): string {
  const server = JSON.parse(readFileSync(join(workspace, 'server.json'), 'utf8')) as { control: number }
  return `http://127.0.0.1:${server.control}${path}`
}

export async function signIn(page: Page, { email, password }: Person): Promise<void> {
  await page.getByRole('button', { name: 'Flere innloggingsmåter' }).click()
  await page.getByRole('textbox', { name: 'E-post' }).fill(email)
  await page.getByLabel('Passord', { exact: true }).fill(password)
  await page.getByRole('button', { name: 'Logg inn' }).click()
}

/** Starts the app a second time, as the system does when somebody clicks a link. */
export async function launchAgain({ profile }: App, link: string): Promise<void> {
  const program = await startApp(profile, [link])
  await program.ended
}

/** The browser that the app sends people to when they sign in there. */
export async function systemBrowser(app: App): Promise<Page> {
  const context = (await connect(app.profile, 'Browser', app.log)).contexts()[0]!
  return context.pages()[0] ?? context.waitForEvent('page')
}

/** A page of somebody else that the app shows within its window. */
export async function embeddedPage(app: App, address: string): Promise<Page> {
  const engine = await connect(app.profile, 'Views', app.log)
  const find = () => engine.contexts().flatMap(context => context.pages()).find(page => page.url().includes(address))
  return vi.waitFor(() => find() ?? Promise.reject(new Error(`Nothing shows ${address}`)), 60_000)
}

/** The engine that runs on this folder of an app's profile. */
const connect = (profile: string, folder: string, output: () => string): Promise<Browser> =>
  vi.waitFor(async () => {
    const [port] = readFileSync(portFile(profile, folder), 'utf8').split('\n')
    // The engine makes the file first and writes the port into it afterwards.
    if (!port) throw new Error('It has no port yet')
    return chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  }, 60_000).catch((error: unknown) => {
    throw new Error(`${folder} doesn't open:\n${output()}`, { cause: error })
  })

const portFile = (profile: string, folder: string) => join(profile, folder, 'DevToolsActivePort')

/** The folder into which an app of a test downloads. */
export const downloadsOf = ({ profile }: App) => join(profile, 'Nedlastinger')

function startApp(profile: string, args: string[], environment?: NodeJS.ProcessEnv) {
  mkdirSync(join(profile, 'Nedlastinger'), { recursive: true })
  writeFileSync(join(profile, 'user-dirs.dirs'), `XDG_DOWNLOAD_DIR="${join(profile, 'Nedlastinger')}"\n`)
  return startProgram('build/chromium.js', [`--user-data-dir=${profile}`, ...args], {
    ZELTO_WORKSPACE: workspace,
    ZELTO_STRICT: '1',
    XDG_CONFIG_HOME: profile,
    ...environment,
  })
}

async function openApp(profile: string, args: string[], environment?: NodeJS.ProcessEnv): Promise<App> {
  // What the last start on this profile left may be another app's port by now.
  await rm(portFile(profile, 'Engine'), { force: true })
  const program = await startApp(profile, ['--remote-debugging-port=0', ...args.filter(Boolean)], environment)
  const browser = await connect(profile, 'Engine', program.output)
  const context = browser.contexts()[0]!
  const page = context.pages()[0] ?? (await context.waitForEvent('page'))
  // A machine that is very busy is no fault of the app. Meetings and small questions have pages of their own.
  context.setDefaultTimeout(60_000)
  await page.locator('#root > *').first().waitFor()
  let closed = false
  return {
    page,
    profile,
    log: () => read(join(profile, 'logs', 'zelto-chat.log')) + program.output(),
    async close(signal) {
      if (closed) return
      closed = true
      await program.stop(signal)
    },
  }
}

async function keepTraces(app: App, name: string): Promise<void> {
  const folder = join(import.meta.dirname, '..', 'failures')
  mkdirSync(folder, { recursive: true })
  const file = join(folder, name.replace(/[^\wæøå]+/gi, '-'))
  writeFileSync(`${file}.log`, app.log())
  await app.page.screenshot({ path: `${file}.png` }).catch((error: unknown) => console.warn('No picture:', error))
}

function newFolder(folders: string[]): string {
  const folder = mkdtempSync(join(tmpdir(), 'zelto-profile-'))
  folders.push(folder)
  return folder
}

const read = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : '')
