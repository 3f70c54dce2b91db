import { connect, type ClientHttp2Session } from 'node:http2'
import { afterEach, expect, test, vi } from 'vitest'
import { createAddresses } from './addresses.ts'
import { PASS_HEADER, startSchemeServer, type SchemeServer } from './schemeServer.ts'

let server: SchemeServer
afterEach(() => {
  vi.useRealTimers()
  server.close()
})

test('closes a connection that is done, and none on which an answer is still open', async () => {
  const addresses = createAddresses()
  addresses.declare('zelto', {})
  const events = () => new Response(new ReadableStream({ start: stream => stream.enqueue(new TextEncoder().encode('first\n')) }))
  const answer = ({ url }: Request) => (url.endsWith('/events') ? events() : new Response('done'))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  server = await startSchemeServer(addresses, new Map([['zelto', answer]]))

  const ask = async (path: string): Promise<ClientHttp2Session> => {
    const connection = connect(`https://127.0.0.1:${server.port}`, { rejectUnauthorized: false })
    const request = connection.request({ ':path': path, ':authority': 'app.zelto.internal', [PASS_HEADER]: server.pass.value })
    await new Promise(resolve => request.once('data', resolve))
    return connection
  }
  const [done, streaming] = await Promise.all([ask('/api/inbox'), ask('/events')])
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(60_000)
    expect(done.closed).toBe(true)
  })
  await vi.advanceTimersByTimeAsync(600_000)
  expect(streaming.closed).toBe(false)
  streaming.destroy()
})
