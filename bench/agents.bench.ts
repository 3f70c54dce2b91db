/** Many agents outside at once: whether they get in each other's way, what each costs, and what the person notices. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { createArtifactLibrary } from '../chat-core/artifacts/library/library.ts'
import { startProgram } from '../e2e/support/programs.ts'
import { ensureDisplay } from '../runtime/machine/display.ts'
import { createTransport } from '../workspace-server/testing/transport.ts'
import { createWorkspace } from '../workspace-server/workspace.ts'
import type { Measurement } from './measurement.ts'

const AGENTS = 50
const PORT = 9747
const TURNS = 5

export default async function measureAgents(): Promise<Measurement[]> {
  return [...(await measureClaims()), ...(await measureAdapters()), await measurePerson()]
}

async function measureClaims(): Promise<Measurement[]> {
  const workspace = createWorkspace()
  const transport = createTransport(workspace, workspace.people[0]!.email)
  for (let index = 0; index < 40; index += 1) {
    const body = JSON.stringify({ name: `Rom ${index}`, kind: 'company' })
    await transport('/api/drive/spaces?company=solbakken', { method: 'POST', body, headers: { 'content-type': 'application/json' } })
  }
  let requests = 0
  const library = createArtifactLibrary({
    company: 'solbakken',
    request(path, init) {
      requests += 1
      return transport(path, init)
    },
  })
  const tasks = Array.from({ length: AGENTS + 1 }, (_, index) => ({ id: `s${index}`, title: `Steg ${index}` }))
  const { file } = await library.save({ document: { title: 'Plan', format: 'plan', tasks }, idempotency_key: 'agents-1' })
  const claim = (agent: string) => library.claim({ file_id: file!.file_id, agent })
  requests = 0
  await claim('first')
  const asked = requests
  const claims = await Promise.allSettled(Array.from({ length: AGENTS }, (_, index) => claim(`agent-${index}`)))
  workspace.close()
  const steps = new Set(claims.flatMap(done => (done.status === 'fulfilled' ? [done.value.step] : [])))
  const refused = claims.filter(({ status }) => status === 'rejected').length
  return [
    {
      what: `${AGENTS} agents that claim on one page at the same time`,
      value: `${steps.size} different steps, ${refused} refused`,
      aim: `${AGENTS} different steps, 0 refused`,
      reached: steps.size === AGENTS && refused === 0,
    },
    { what: 'requests for a claim, with 40 rooms', value: String(asked), aim: 'at most 10', reached: asked <= 10 },
  ]
}

/** Each program says something when it is there; a bare runtime does so at once. */
async function measureAdapters(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'zelto-agents-'))
  const connection = join(folder, 'connection.json')
  writeFileSync(connection, JSON.stringify({ url: 'http://127.0.0.1:9/call', token: 'x' }))
  const message = (id: number, method: string, params: object) => `${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`
  const clientInfo = { name: 'bench', version: '1' }
  const asked = message(1, 'initialize', { protocolVersion: '2025-03-26', capabilities: {}, clientInfo }) + message(2, 'tools/list', {})
  const startAll = (args: string[], isThere: (output: string) => boolean) =>
    Promise.all(Array.from({ length: AGENTS }, async () => {
      const began = performance.now()
      const child = spawn(process.execPath, args, { env: { ...process.env, ZELTO_ARTIFACTS_CONNECTION: connection } })
      child.stdin.write(asked)
      let output = ''
      for await (const chunk of child.stdout) if (isThere(output += chunk)) break
      const time = performance.now() - began
      const memory = Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${child.pid}/status`, 'utf8'))![1]) / 1024
      child.kill()
      await once(child, 'exit')
      return { time, memory }
    }))
  const bare = await startAll(['-e', 'console.log(1); process.stdin.resume()'], output => output !== '')
  const adapters = await startAll(['build/chromium.js', '--zelto-artifacts-mcp'], output => output.includes('"id":2'))
  await rm(folder, { recursive: true })
  const most = (runs: typeof bare, field: 'time' | 'memory') => Math.max(...runs.map(run => run[field]))
  const time = most(adapters, 'time') / most(bare, 'time')
  const memory = most(adapters, 'memory') / most(bare, 'memory')
  return [
    {
      what: `the slowest first list of the tools, ${AGENTS} agents starting at once, beside a bare runtime`,
      value: time.toFixed(1),
      aim: 'at most 5',
      reached: time <= 5,
    },
    {
      what: 'memory of each, beside a bare runtime',
      value: `${memory.toFixed(1)} (${Math.round(most(adapters, 'memory'))} MB)`,
      aim: 'at most 2',
      reached: memory <= 2,
    },
  ]
}

type App = { page: Page; agents: { url: string; token: string }; stop(): Promise<void> }

/**
 * How soon the desktop process answers the window, while agents save large pages one after another. All of it shares one
 * machine, the server too, and on some machines any busy neighbour makes a call wait. So the same saves also go through
 * another app, and what this one adds by carrying them itself is the difference. The turns are short and alternate.
 */
async function measurePerson(): Promise<Measurement> {
  await ensureDisplay()
  const folder = mkdtempSync(join(tmpdir(), 'zelto-agents-'))
  const data = join(folder, 'workspace')
  const workspace = await startProgram('build/workspace.js', ['--data', data], {}, /listens on port/)
  const apps: App[] = []
  try {
    for (const port of [PORT, PORT + 1]) apps.push(await openApp(folder, data, port))
    const [own, other] = apps as [App, App]
    let saves = 0
    const save = async ({ agents: { url, token } }: App, agent: number) => {
      const document = { title: `Stor ${agent}`, format: 'html', content: `<p>${'x'.repeat(3 * 2 ** 20)}` }
      const call = { tool: 'artifacts_save', arguments: { document, idempotency_key: `stor-${agent}-${saves}-x` } }
      const headers = { authorization: `Bearer ${token}` }
      const answer = await fetch(url, { method: 'POST', headers, body: JSON.stringify(call) })
      if (!(await answer.text()).startsWith('{"answer"')) throw new Error('The page was not saved')
      saves += 1
    }
    const callWhileSaving = async (app: App | null) => {
      let isOver = false
      const agents = (app ? [1, 2] : []).map(async agent => {
        while (!isOver) await save(app!, agent)
      })
      const time = await callOften(own.page)
      isOver = true
      await Promise.all(agents)
      return time
    }
    for (const app of apps) await save(app, 0)
    await callWhileSaving(null)
    const times = { own: [] as number[], other: [] as number[], none: [] as number[] }
    for (let turn = 0; turn < TURNS; turn += 1) {
      times.own.push(await callWhileSaving(own))
      times.other.push(await callWhileSaving(other))
      times.none.push(await callWhileSaving(null))
    }
    const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!
    const ratio = median(times.own) / median(times.other)
    const machine = median(times.other) / median(times.none)
    return {
      what: 'a call of the window to the desktop process while two agents save pages of 3 MiB through it, beside one while they do so through another app',
      value: `${ratio.toFixed(2)} (${saves} saved; those of the other app make it ${machine.toFixed(1)} times as long as none)`,
      aim: 'at most 1.2',
      reached: ratio <= 1.2,
    }
  } finally {
    for (const app of apps) await app.stop()
    await workspace.stop()
    await rm(folder, { recursive: true, force: true, maxRetries: 10 })
  }
}

/** An app on a profile of its own, signed in, with its library open and agents connected. */
async function openApp(folder: string, data: string, port: number): Promise<App> {
  const profile = join(folder, `app-${port}`)
  const args = [`--user-data-dir=${profile}`, `--remote-debugging-port=${port}`]
  const app = await startProgram('build/chromium.js', args, { ZELTO_WORKSPACE: data, HOME: folder })
  try {
    const page = await connect(port)
    const [person] = JSON.parse(readFileSync(join(data, 'people.json'), 'utf8')) as [{ email: string; password: string }]
    await page.getByRole('button', { name: 'Flere innloggingsmåter' }).click()
    await page.getByRole('textbox', { name: 'E-post' }).fill(person.email)
    await page.getByLabel('Passord', { exact: true }).fill(person.password)
    await page.getByRole('button', { name: 'Logg inn' }).click()
    await page.getByLabel('Artifacts', { exact: true }).first().click()
    await page.getByRole('button', { name: 'Koble til Kiro' }).click()
    await page.getByText('Kiro er konfigurert').waitFor()
    const agents = JSON.parse(readFileSync(join(profile, 'artifact-agent.json'), 'utf8')) as App['agents']
    return { page, agents, stop: () => app.stop() }
  } catch (error) {
    await app.stop()
    throw error
  }
}

async function connect(port: number): Promise<Page> {
  for (let left = 200; ; left -= 1) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => null)
    const page = browser?.contexts()[0]?.pages()[0]
    if (page) return page
    if (!left) throw new Error("The app doesn't open")
    await new Promise(done => setTimeout(done, 100))
  }
}

/** The mean of three seconds of calls, in milliseconds. */
const callOften = (page: Page) => page.evaluate(async () => {
  const began = performance.now()
  let calls = 0
  let total = 0
  while (performance.now() - began < 3000) {
    const start = performance.now()
    await window.zelto!.build()
    total += performance.now() - start
    calls += 1
    await new Promise(done => setTimeout(done, 10))
  }
  return total / calls
})
