/** How much of the direct rate is left when a file passes through the desktop process, and what it costs in memory. */
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { request } from 'node:https'
import { ENVIRONMENTS } from '../common/settings.ts'
import { createCookieJars } from '../desktop/accounts/cookieJars.ts'
import { createAccountsState } from '../desktop/accounts/state.ts'
import { createApiProxy } from '../desktop/proxy/apiProxy.ts'
import { createLentFiles } from '../desktop/proxy/lentFiles.ts'
import { createFetchUpstream } from '../desktop/proxy/upstream.ts'
import type { Measurement } from './measurement.ts'
import { countBytes, startTransferPeer, timed } from './transferPeer.ts'

/**
 * A whole number of chunks, 3,200 of 64 KiB. endlessStream stops when sent equals SIZE exactly, so
 * another size has to be a multiple of the chunk too.
 */
const SIZE = 200 * 2 ** 20
const ROUNDS = 5
const CHUNK = Buffer.alloc(64 * 1024)

export default async function measureTransfer(): Promise<Measurement[]> {
  const peer = await startTransferPeer(SIZE)
  try {
    const call = createProxy(peer)
    const direct = { port: peer.port, ca: peer.certificate }
    return [
      await compare('proxied download', () => download(direct), async () => {
        const response = await call('GET')
        return countBytes(response.body!)
      }),
      await compare('proxied upload', () => upload(direct), async () => {
        const response = await call('POST', endlessStream())
        // The peer answers with the number of bytes it got, which checked holds against SIZE.
        return Number(await response.text())
      }),
    ]
  } finally {
    peer.stop()
  }
}

/** The proxy as the desktop process builds it, on the runtime's own network. */
function createProxy({ session, net }: Awaited<ReturnType<typeof startTransferPeer>>) {
  const proxy = createApiProxy({
    accounts: { jars: createCookieJars(session), state: createAccountsState() },
    fetchUpstream: createFetchUpstream(net),
    lentFiles: createLentFiles(),
    devServer: null,
    log: (_level, message) => String(message),
  })
  return (method: string, body?: ReadableStream) => {
    // A request whose body is a stream has to say that it is half duplex, a field the type adds to
    // RequestInit here.
    const init: RequestInit & { duplex: 'half' } = { method, body, duplex: 'half' }
    return proxy(new Request('https://app.zelto.internal/file', init), {
      baseUrl: ENVIRONMENTS.stage,
      url: `${ENVIRONMENTS.stage}/file`,
    })
  }
}

/** The best of several rounds each, taken in turn, so that whatever else the machine does hits both alike. */
async function compare(what: string, direct: Transfer, proxied: Transfer): Promise<Measurement> {
  // Of the times the shortest counts, but of the memory the largest growth.
  const best = { direct: Infinity, proxied: Infinity }
  let memory = 0
  for (let round = 0; round < ROUNDS; round++) {
    best.direct = Math.min(best.direct, (await timed(checked(direct))).seconds)
    const { seconds, growth } = await timed(checked(proxied))
    best.proxied = Math.min(best.proxied, seconds)
    memory = Math.max(memory, growth)
  }
  // These are times and not rates, so direct stands above: 0.4 s against 0.5 s is 0.8 of the rate,
  // and 200 MiB in 0.5 s gives 400.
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

/**
 * A transfer that breaks off early would look quick, so a wrong count ends the measurement.
 */
const checked = (transfer: Transfer) => async () => {
  const bytes = await transfer()
  if (bytes !== SIZE) throw new Error(`${bytes} bytes arrived instead of ${SIZE}`)
}

type Direct = { port: number; ca: string }

async function download(direct: Direct): Promise<number> {
  // The connection goes to this machine, while the certificate is checked for the name in
  // servername, with the peer's own as authority.
  const response = await answerTo(request({ ...direct, host: '127.0.0.1', servername: 'stage.zelto.localhost' }).end())
  return countBytes(response)
}

async function upload(direct: Direct): Promise<number> {
  const call = request({ ...direct, host: '127.0.0.1', servername: 'stage.zelto.localhost', method: 'POST' })
  // Listens before the first byte is written, so that an answer cannot come unheard.
  const answer = answerTo(call)
  // write gives false when the buffer is full; waiting for drain keeps the 200 MiB from piling up
  // in memory.
  for (let sent = 0; sent < SIZE; sent += CHUNK.length) if (!call.write(CHUNK)) await once(call, 'drain')
  call.end()
  return Number(Buffer.concat(await (await answer).toArray()))
}

async function answerTo(call: ReturnType<typeof request>) {
  const [response] = await once(call, 'response')
  return response as IncomingMessage
}

function endlessStream(): ReadableStream<Uint8Array> {
  let sent = 0
  return new ReadableStream({
    pull(controller) {
      if (sent === SIZE) return controller.close()
      // A copy, because whoever gets the chunk may take over its memory, and CHUNK is used again.
      controller.enqueue(new Uint8Array(CHUNK))
      sent += CHUNK.length
    },
  })
}
