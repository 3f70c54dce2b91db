/** How much of the direct rate is left when a file passes through the desktop process, and what it costs in memory. */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { mkdtempSync, rmSync } from 'node:fs'
import { request } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ENVIRONMENTS } from '../common/settings.ts'
import { createCookieJars } from '../desktop/accounts/cookieJars.ts'
import { createAccountsState } from '../desktop/accounts/state.ts'
import type { SecureStorage } from '../desktop/platform.ts'
import { createApiProxy } from '../desktop/proxy/apiProxy.ts'
import { createFetchUpstream } from '../desktop/proxy/upstream.ts'
import type { HostMap } from '../runtime/network/hosts.ts'
import { createNet } from '../runtime/network/request.ts'
import { createSessions } from '../runtime/network/sessions.ts'
import { openCertificate } from '../workspace-server/certificate.ts'
import type { Measurement } from './measurement.ts'

const SIZE = 200 * 2 ** 20
const ROUNDS = 5
const CHUNK = Buffer.alloc(64 * 1024)
const noStorage: SecureStorage = {
  isEncryptionAvailable: () => false,
  encryptString: () => Buffer.alloc(0),
  decryptString: () => '',
}

export default async function measureTransfer(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'zelto-bench-'))
  const certificate = openCertificate(folder)
  const server = fork(join(import.meta.dirname, 'transferServer.mjs'))
  try {
    server.send({ ...certificate, size: SIZE })
    const [port] = (await once(server, 'message')) as [number]
    const call = createProxy([{ suffix: '.zelto.localhost', port, certificate: certificate.cert }], folder)
    const direct = { port, ca: certificate.cert }
    return [
      await compare('proxied download', () => download(direct), async () => {
        const response = await call('GET')
        return countBytes(response.body!)
      }),
      await compare('proxied upload', () => upload(direct), async () => {
        const response = await call('POST', endlessStream())
        return Number(await response.text())
      }),
    ]
  } finally {
    server.kill()
    rmSync(folder, { recursive: true, force: true })
  }
}

/** The proxy as the desktop process builds it, on the runtime's own network. */
function createProxy(hosts: HostMap, dir: string) {
  const sessions = createSessions({ dir, secureStorage: noStorage, hosts })
  const proxy = createApiProxy({
    accounts: { jars: createCookieJars(sessions), state: createAccountsState() },
    fetchUpstream: createFetchUpstream(createNet(hosts)),
    devServer: null,
    log: (_level, message) => String(message),
  })
  return (method: string, body?: ReadableStream) => {
    const init: RequestInit & { duplex: 'half' } = { method, body, duplex: 'half' }
    return proxy(new Request('https://app.zelto.internal/file', init), {
      baseUrl: ENVIRONMENTS.stage,
      url: `${ENVIRONMENTS.stage}/file`,
    })
  }
}

/** The best of several rounds each, taken in turn, so that whatever else the machine does hits both alike. */
async function compare(what: string, direct: Transfer, proxied: Transfer): Promise<Measurement> {
  const best = { direct: Infinity, proxied: Infinity }
  let memory = 0
  for (let round = 0; round < ROUNDS; round++) {
    best.direct = Math.min(best.direct, (await timed(direct)).seconds)
    const { seconds, growth } = await timed(proxied)
    best.proxied = Math.min(best.proxied, seconds)
    memory = Math.max(memory, growth)
  }
  const share = best.direct / best.proxied
  const rate = Math.round(SIZE / 2 ** 20 / best.proxied)
  return {
    what,
    value: `${share.toFixed(2)} of the direct rate (${rate} MB/s), ${Math.round(memory / 2 ** 20)} MB more memory`,
    aim: 'at least 0.8, under 100 MB',
    reached: share >= 0.8 && memory < 100 * 2 ** 20,
  }
}

type Transfer = () => Promise<number>

async function timed(transfer: Transfer) {
  const before = process.memoryUsage.rss()
  let peak = before
  const watch = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 10)
  const began = performance.now()
  const bytes = await transfer()
  const seconds = (performance.now() - began) / 1000
  clearInterval(watch)
  if (bytes !== SIZE) throw new Error(`${bytes} bytes arrived instead of ${SIZE}`)
  return { seconds, growth: peak - before }
}

type Direct = { port: number; ca: string }

async function download(direct: Direct): Promise<number> {
  const response = await answerTo(request({ ...direct, host: '127.0.0.1', servername: 'stage.zelto.localhost' }).end())
  return countBytes(response)
}

async function upload(direct: Direct): Promise<number> {
  const call = request({ ...direct, host: '127.0.0.1', servername: 'stage.zelto.localhost', method: 'POST' })
  const answer = answerTo(call)
  for (let sent = 0; sent < SIZE; sent += CHUNK.length) if (!call.write(CHUNK)) await once(call, 'drain')
  call.end()
  return Number(Buffer.concat(await (await answer).toArray()))
}

async function answerTo(call: ReturnType<typeof request>) {
  const [response] = await once(call, 'response')
  return response as IncomingMessage
}

async function countBytes(body: AsyncIterable<Uint8Array>): Promise<number> {
  let bytes = 0
  for await (const chunk of body) bytes += chunk.length
  return bytes
}

function endlessStream(): ReadableStream<Uint8Array> {
  let sent = 0
  return new ReadableStream({
    pull(controller) {
      if (sent === SIZE) return controller.close()
      controller.enqueue(new Uint8Array(CHUNK))
      sent += CHUNK.length
    },
  })
}
