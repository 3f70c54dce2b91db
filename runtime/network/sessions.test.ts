/*
 * Runs sessions and low-level requests against real servers on this machine, so that redirects,
 * cookies, streaming, aborts and connection limits are tried over actual sockets. A test opens a
 * session on a fresh temporary folder, starts a server that answers as the case needs, and
 * compares what the two sides saw. Opening a second session on the same folder stands for a
 * restart of the program. Whatever has to be undone goes into one shared list, which is worked off
 * after the test.
 */
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gzipSync, brotliCompressSync } from 'node:zlib'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SecureStorage } from '../../desktop/platform.ts'
import { openCertificate } from '../../workspace-server/certificate.ts'
import { createFetchUpstream } from '../../desktop/proxy/upstream.ts'
import { net } from './request.ts'
import { createSessions } from './sessions.ts'

const closing: (() => unknown)[] = []
let dir: string

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'zelto-sessions-'))
  closing.push(() => rmSync(dir, { recursive: true, force: true }))
})
afterEach(async () => {
  // Taking the entries out while running them leaves the list empty for the next test. They run in
  // the order they were added, so the folder goes before the servers.
  for (const close of closing.splice(0)) await close()
})

/** Turns texts round, which is enough to see whether something was written as it is. */
const storage: SecureStorage = {
  isEncryptionAvailable: () => true,
  encryptString: text => Buffer.from(text).reverse(),
  decryptString: bytes => Buffer.from(bytes).reverse().toString(),
}
/**
 * Claims that encryption is available but names a backend that does not count as real storage, so
 * cookies must not reach the disk.
 */
const plainStorage: SecureStorage = { ...storage, getSelectedStorageBackend: () => 'basic_text' }

/**
 * Calls share no jar in memory, only the folder. What a second call finds for the same partition
 * was therefore read from the file.
 */
function openSession(secureStorage = storage, partition = 'persist:zelto-chat-stage', strict = false) {
  return createSessions({ dir, secureStorage, hosts: [], strict }).fromPartition(partition)
}
const fetchUpstream = createFetchUpstream(net)
const post = (body: BodyInit) => ({ method: 'POST', headers: new Headers(), body })

async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, '127.0.0.1')
  await once(server, 'listening')
  // Some tests leave answers open on purpose, so their connections are cut as well; close alone
  // would let them linger.
  closing.push(() => server.close().closeAllConnections())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('the names of a local workspace lead to its port, for those who know its certificate', async () => {
  const { cert, key } = openCertificate(dir)
  // Sends back the Host header, which shows that the request kept the workspace's name and did not
  // mention the port.
  const server = createSecureServer({ cert, key }, (request, response) => response.end(request.headers.host)).listen(0)
  await once(server, 'listening')
  closing.push(() => server.close().closeAllConnections())
  const { port } = server.address() as AddressInfo
  const open = (certificate: string) =>
    createSessions({ dir, secureStorage: storage, hosts: [{ suffix: '.zelto.localhost', port, certificate }] })
      .defaultSession.fetch('https://stage.zelto.localhost/')

  expect(await (await open(cert)).text()).toBe('stage.zelto.localhost')
  // Same name and same port, but a certificate from another folder: the connection itself has to
  // fail.
  const stranger = openCertificate(mkdtempSync(join(dir, 'other-')))
  await expect(open(stranger.cert)).rejects.toThrow(/certificate/)
})

test('a refused redirect keeps its cookie, and a low-level request tells where it led', async () => {
  const seen: (string | undefined)[] = []
  const base = await serve((request, response) => {
    seen.push(request.headers.cookie)
    response.writeHead(302, { location: 'https://storage.example/file', 'set-cookie': ['a=1; Max-Age=60', 'b=2'] }).end()
  })
  const session = openSession()
  // The call rejects, yet the cookies of the refused answer must already be in the jar. The next
  // request proves it by sending them.
  await expect(session.fetch(`${base}/file`, { redirect: 'manual' })).rejects.toThrow('Redirect')

  const request = net.request({
    url: `${base}/file`, method: 'GET', session, redirect: 'manual', credentials: 'include', cache: 'no-store',
  })
  const redirect = new Promise(resolve => request.on('redirect', (...args: unknown[]) => resolve(args)))
  // The request ends with an error after its redirect, and an EventEmitter throws when nobody
  // listens for one.
  request.on('error', () => {})
  request.end()
  expect(await redirect).toEqual([
    302, 'GET', 'https://storage.example/file',
    expect.objectContaining({ location: ['https://storage.example/file'], 'set-cookie': ['a=1; Max-Age=60', 'b=2'] }),
  ])
  // The first request had nothing to send; the second carries both cookies from the first answer.
  expect(seen).toEqual([undefined, 'a=1; b=2'])
})

test('following a redirect carries the cookies that belong to each host, and the body where it must', async () => {
  const target = await serve(async (request, response) => {
    const body = (await request.toArray()).join('')
    response.end(JSON.stringify([request.method, body, request.headers.cookie, request.headers.authorization]))
  })
  const start = await serve((request, response) => {
    // The path picks the status: /303 answers with 303. The target has another port and so is
    // another origin, but cookies do not tell ports apart, so seen=1 goes along.
    response.writeHead(Number(request.url?.slice(1)), { location: target, 'set-cookie': 'seen=1' }).end()
  })
  const session = openSession()
  const post = { method: 'POST', body: 'text', headers: { authorization: 'secret' } }
  // A 303 turns the POST into a GET without a body, while a 307 repeats both. The authorization
  // header is dropped either way because the origin changes; JSON writes the missing header as
  // null.
  expect(await (await session.fetch(`${start}/303`, post)).json()).toEqual(['GET', '', 'seen=1', null])
  expect(await (await session.fetch(`${start}/307`, post)).json()).toEqual(['POST', 'text', 'seen=1', null])
})

test.each([
  ['gzip', gzipSync],
  ['br', brotliCompressSync],
])('an answer packed with %s arrives unpacked', async (encoding, pack) => {
  const base = await serve((_, response) => response.setHeader('content-encoding', encoding).end(pack('Hei på deg')))
  expect(await (await openSession().fetch(base)).text()).toBe('Hei på deg')
})

test('lines arrive as they are written, and an abort reaches the server', async () => {
  let closed: Promise<unknown> | undefined
  const base = await serve((_, response) => {
    // The answer is never ended, so the reader can only get this line if it is passed on at once.
    response.write('first\n')
    closed = once(response, 'close')
  })
  const abort = new AbortController()
  const response = await openSession().fetch(base, { signal: abort.signal })
  const reader = response.body!.getReader()
  expect(new TextDecoder().decode((await reader.read()).value)).toBe('first\n')
  // This read is already waiting when the abort comes, and has to fail instead of hanging or
  // ending as if the answer were whole.
  const next = reader.read()
  abort.abort()
  await expect(next).rejects.toThrow()
  await closed
})

test('a large upload passes through without being kept', async () => {
  // 300 MiB in pieces of 64 KiB makes exactly 4800 pieces, so the comparison with the size below
  // is met. With another piece size that does not divide it, the stream would never close.
  const size = 300 * 2 ** 20
  const base = await serve(async (request, response) => {
    let received = 0
    for await (const chunk of request) received += chunk.length
    response.end(String(received))
  })
  // The same piece is sent again and again, so the source adds no memory of its own to the
  // measurement.
  const chunk = new Uint8Array(64 * 1024)
  let sent = 0
  let peak = 0
  const before = process.memoryUsage().rss
  const body = new ReadableStream({
    pull(controller) {
      if (sent === size) return controller.close()
      controller.enqueue(chunk)
      sent += chunk.length
      peak = Math.max(peak, process.memoryUsage.rss() - before)
    },
  })
  const response = await fetchUpstream(openSession(), base, post(body))
  expect(await response.text()).toBe(String(size))
  // Keeping the whole body would add about 300 MiB; the limit of 150 leaves room for buffers and
  // garbage not yet collected.
  expect(peak).toBeLessThan(size / 2)
})

test('a host has connections left after many answers that nobody read to their end, as strict as Electron is', async () => {
  const base = await serve((_, response) => void response.write('first'))
  const session = openSession(storage, 'strict', true)
  // Eight is more than the six connections that a strict session gives a host. If cancelled
  // answers kept theirs, the seventh request would wait forever.
  for (let opened = 0; opened < 8; opened++) {
    const answer = await fetchUpstream(session, base, { method: 'GET', headers: new Headers() })
    await answer.body!.cancel()
  }
  const page = new AbortController()
  const answer = await fetchUpstream(session, base, { method: 'GET', headers: new Headers(), signal: page.signal })
  page.abort()
  await expect(answer.text()).rejects.toThrow()
})

test('what is sent piece by piece arrives while it is written, and a refusal in the middle is heard', async () => {
  const heard: string[] = []
  const base = await serve((request, response) => {
    // Refuses without reading the body, so the answer comes while the upload is still under way.
    if (request.url === '/full') response.writeHead(413).end('for stor')
    else request.on('data', piece => heard.push(String(piece))).on('end', () => response.writeHead(204).end())
  })
  let speak!: ReadableStreamDefaultController<Uint8Array>
  const speech = new ReadableStream<Uint8Array>({ start: controller => void (speak = controller) })
  const answer = fetchUpstream(openSession(), base, post(speech))
  for (const word of ['hei', 'på', 'deg']) {
    speak.enqueue(Buffer.from(word))
    // The next word is not written until the server has heard this one. A body collected before
    // sending would get stuck at the first.
    await vi.waitFor(() => expect(heard.at(-1)).toBe(word))
  }
  speak.close()
  expect((await answer).status).toBe(204)

  const cancel = vi.fn()
  // Has no end, so the refusal can only arrive if nobody waits for the upload to finish. The
  // source must then be cancelled, or it would go on producing.
  const endless = new ReadableStream({ pull: controller => controller.enqueue(new Uint8Array(65_536)), cancel })
  const refusal = await fetchUpstream(openSession(), `${base}/full`, post(endless))
  expect([refusal.status, await refusal.text()]).toEqual([413, 'for stor'])
  await vi.waitFor(() => expect(cancel).toHaveBeenCalled())

  // When the source itself fails, the caller should hear its own error and not a general one about
  // the network.
  const broken = new ReadableStream({ pull: controller => controller.error(new Error('the disk is gone')) })
  await expect(fetchUpstream(openSession(), base, post(broken))).rejects.toThrow('the disk is gone')
})

test('cookies outlive the process encrypted, those of the visit do not', async () => {
  const url = 'https://stage.zelto.localhost'
  // Whole seconds survive the way to a Date and back unchanged, so the expiry can be compared
  // exactly below.
  const inAnHour = Math.ceil(Date.now() / 1000) + 3600
  const lasting = { name: '__Secure-token', value: 'hemmelig', path: '/', secure: true, httpOnly: true, sameSite: 'lax' } as const
  const { cookies } = openSession()
  await cookies.set({ url, ...lasting, expirationDate: inAnHour })
  // Without an expiry it counts for this process only: it is in the header below but missing after
  // reopening.
  await cookies.set({ url, name: 'visit', value: '1' })
  await cookies.set({ url, name: 'wide', value: '1', domain: 'zelto.localhost', expirationDate: inAnHour })
  await cookies.set({ url, name: 'gone', value: '1', expirationDate: inAnHour })
  await cookies.remove(url, 'gone')
  // Writes now instead of at the end of the turn, so the file is there for the checks that follow.
  await cookies.flushStore()
  expect(cookies.headerFor(url)).toBe('__Secure-token=hemmelig; visit=1; wide=1')

  const file = join(dir, 'Partitions/zelto-chat-stage/cookies.bin')
  expect(readFileSync(file, 'utf8')).not.toContain('hemmelig')
  const reopened = openSession()
  // Naming a domain makes a cookie valid for subdomains too, which shows as a leading dot; without
  // one it belongs to the host alone.
  expect(await reopened.cookies.get({ url })).toEqual([
    { ...lasting, domain: 'stage.zelto.localhost', hostOnly: true, session: false, expirationDate: inAnHour },
    expect.objectContaining({ name: 'wide', domain: '.zelto.localhost', hostOnly: false }),
  ])
  // Clearing also deletes the file, otherwise the next session would read the old cookies back in.
  await reopened.clearStorageData()
  expect(await openSession().cookies.get({})).toEqual([])
})

test('without real storage cookies stay in memory', async () => {
  const { cookies } = openSession(plainStorage)
  // The expiry lies far ahead, so only the storage can be what keeps this cookie off the disk.
  await cookies.set({ url: 'https://stage.zelto.localhost', name: 'a', value: '1', expirationDate: 4e9 })
  await cookies.flushStore()
  expect(await cookies.get({})).toHaveLength(1)
  // Not even the partition's folder may be made.
  expect(readdirSync(dir)).toEqual([])
})

test('a cookie cannot smuggle in another one', async () => {
  const { cookies } = openSession()
  // Put into a header as it is, the value would read as two cookies, a=1 and b=2.
  await expect(cookies.set({ url: 'https://stage.zelto.localhost', name: 'a', value: '1; b=2' })).rejects.toThrow()
})

test('after a sleep nobody waits for connections from before', async () => {
  // Comes before the session is opened, so that intervals set from then on obey the test. Sockets
  // are not faked and work as usual.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval'] })
  closing.push(() => void vi.useRealTimers())
  let asked = 0
  // The first call is never answered, as when the other end has forgotten it.
  const address = await serve((_request, response) => void (++asked > 1 && response.end('here')))
  const session = openSession()
  // Both outcomes become a text, so the failure is handled although nobody awaits it until later.
  const forgotten = session.fetch(address).then(() => 'answered', () => 'ended')
  await vi.waitFor(() => expect(asked).toBe(1))
  // The clock jumps an hour without running an interval, as in a sleep; the two seconds after it
  // let intervals run and notice the gap.
  vi.setSystemTime(Date.now() + 3_600_000)
  vi.advanceTimersByTime(2000)
  expect(await forgotten).toBe('ended')
  expect(await (await session.fetch(address)).text()).toBe('here')
})
