import { afterEach, describe, expect, test, vi } from 'vitest'
import { ApiClient, ZeltoHttpError, type Unauthorized } from './client.ts'
import { errorText } from './errorText.ts'
import { parseRetryAfter, RateLimitGate } from './rateLimit.ts'
import { routeTemplate } from './telemetry.ts'
import type { Transport } from './transport.ts'
import type { Session } from './types.ts'

const session: Session = { baseUrl: 'https://host/', cookie: '', me: 'kari@a.no', company: 'a', createdAt: '' }

function clientFor(answer: Response | Transport, changes: Partial<Session> = {}) {
  const calls: { url: string; init: RequestInit }[] = []
  const gate = new RateLimitGate()
  const client = new ApiClient(async (url, init) => {
    calls.push({ url, init })
    return typeof answer === 'function' ? answer(url, init) : answer
  }, { gate })
  client.setSession({ ...session, ...changes })
  return { client, calls, gate }
}

const failure = (call: Promise<unknown>) =>
  call.then(() => expect.fail('the call went well'), (error: unknown) => error as ZeltoHttpError)

afterEach(() => void vi.useRealTimers())

test('an address carries every value that says something', () => {
  const { client } = clientFor(new Response())
  expect(client.url('api/x', { company: 'a', q: '', r: undefined, zero: 0, no: false, text: 'å b' }))
    .toBe('https://host/api/x?company=a&zero=0&no=false&text=%C3%A5+b')
  expect(client.url('/api/x?company=a', { company: 'b' })).toBe('https://host/api/x?company=b')
  client.setSession({ ...session, apiOrigin: 'zelto://app/env/stage' })
  expect(client.url('/api/x', { q: 1 })).toBe('zelto://app/env/stage/api/x?q=1')
})

test.each([
  ['zelto://app', 'https://host|kari@a.no'],
  ['zelto://app/env/prod', 'https://host|kari@a.no'],
  ['zelto://app/env/other', undefined],
  ['https://host', undefined],
  [undefined, undefined],
])('calls to %s name the account as %s', (apiOrigin, account) => {
  const { client } = clientFor(new Response(), { apiOrigin, me: 'Kari@A.no' })
  expect(client.headers({ 'X-Zelto-Account': 'another' })['X-Zelto-Account']).toBe(account ?? 'another')
})

test('a body goes out as JSON or as it is, and an empty answer is null', async () => {
  const { client, calls } = clientFor(async () => new Response(null, { status: 204 }), { cookie: 'a=1' })
  expect(await client.post('/x', { text: 'hei' })).toBeNull()
  await client.post('/x', new FormData())
  const [json, form] = calls.map(({ init }) => init)
  expect(json).toMatchObject({
    method: 'POST',
    body: '{"text":"hei"}',
    credentials: 'omit',
    headers: { 'Content-Type': 'application/json', Cookie: 'a=1' },
  })
  expect(form?.body).toBeInstanceOf(FormData)
  expect(form?.headers).not.toHaveProperty('Content-Type')
})

describe('failures', () => {
  test.each([
    [new Response('oops', { status: 500 }), { status: 500, message: 'oops', isTransient: true }],
    [new Response('', { status: 502 }), { status: 502, message: 'HTTP 502' }],
    // The desktop process got no answer itself.
    [
      Response.json({ error: 'Prøv igjen.' }, { status: 502, headers: { 'x-zelto-unreachable': '1' } }),
      { status: 0, message: 'Prøv igjen.' },
    ],
    [Response.json({ error: 'Nei.', code: 'no' }, { status: 403 }), { message: 'Nei.', code: 'no', isAuth: true }],
    [
      Response.json({ error: 'x', code: 'guest_forbidden' }, { status: 403 }),
      { message: 'Som gjest kan du lese og skrive i samtalen, men ikke endre den.', isTransient: false },
    ],
    [new Response(null, { status: 304 }), { status: 304 }],
    [new Response('<h1>Hei</h1>', { headers: { 'content-type': 'text/html' } }), { status: 0, isTransient: true }],
  ])('%o', async (answer, expected) => {
    const error = await failure(clientFor(answer).client.get('/x'))
    expect(error).toBeInstanceOf(ZeltoHttpError)
    expect(error).toMatchObject(expected)
  })

  test('an answer can be taken as it is, unchanged ones included', async () => {
    const unchanged = new Response(null, { status: 304 })
    expect(await clientFor(unchanged).client.get('/x', { raw: true })).toBe(unchanged)
    const missing = clientFor(new Response('x', { status: 404 })).client.get('/x', { raw: true })
    expect(await failure(missing)).toMatchObject({ status: 404 })
  })

  // Answers when the caller's signal ends the wait, as `fetch` does.
  const silent: Transport = (_url, { signal }) =>
    new Promise((_, reject) => {
      if (signal?.aborted) reject(signal.reason as Error)
      signal?.addEventListener('abort', () => reject(signal.reason as Error))
    })

  test('no answer in time, and a caller who gives up', async () => {
    vi.useFakeTimers()
    const { client } = clientFor(silent)
    const late = failure(client.get('/x'))
    await vi.advanceTimersByTimeAsync(20_000)
    expect(await late).toMatchObject({ status: 0, isTransient: true })

    const caller = new AbortController()
    const given = failure(client.get('/x', { signal: caller.signal }))
    caller.abort()
    expect(await given).toMatchObject({ status: 0 })
    expect(await failure(client.get('/x', { signal: caller.signal }))).toMatchObject({ status: 0 })
    expect(vi.getTimerCount()).toBe(0)
  })

  test('an answer that falls silent halfway ends, while one that is slow arrives', async () => {
    vi.useFakeTimers()
    const answer = (text: string, pause: number) => async () =>
      new Response(new ReadableStream({
        async start(body) {
          for (const letter of text) {
            body.enqueue(new TextEncoder().encode(letter))
            await new Promise(resolve => setTimeout(resolve, pause))
          }
          body.close()
        },
      }))
    const slow = clientFor(answer('[1,2]', 20_000)).client.get('/x')
    await vi.advanceTimersByTimeAsync(100_000)
    expect(await slow).toEqual([1, 2])
    const stuck = failure(clientFor(answer('[1,2]', 1_000_000)).client.get('/x'))
    await vi.advanceTimersByTimeAsync(30_000)
    expect(await stuck).toMatchObject({ status: 0 })
  })
})

describe('the server asks to be left alone', () => {
  test.each([
    ['60', 60_000],
    ['9999', 300_000],
    ['0', 10_000],
    [null, 10_000],
    ['Thu, 01 Jan 1970 00:00:00 GMT', 10_000],
    ['soon', 10_000],
  ])('Retry-After %s waits %i ms', (header, wait) => {
    expect(new RateLimitGate(() => 1000).recordRetryAfter(header)).toBe(wait)
  })
  test('a date counts from now', () => {
    expect(parseRetryAfter('Thu, 01 Jan 1970 00:01:00 GMT', 10_000)).toBe(50_000)
  })
  test('a later, shorter wait never shortens a block', () => {
    let now = 0
    const gate = new RateLimitGate(() => now)
    gate.recordRetryAfter('60')
    gate.recordRetryAfter('5')
    now = 59_999
    expect([gate.isRateLimited(), gate.rateLimitRemaining()]).toEqual([true, 1])
    now = 60_000
    expect(gate.isRateLimited()).toBe(false)
  })
  test.each([
    ['/api/x', {}, true],
    ['/api/vault/items', {}, false],
    ['/api/x', { error: 'reveal_budget' }, false],
  ])('a 429 on %s with %o blocks the app: %s', async (path, body, blocks) => {
    const { client, gate } = clientFor(Response.json(body, { status: 429 }))
    expect(await failure(client.get(path))).toMatchObject({ isRateLimited: true })
    expect(gate.isRateLimited()).toBe(blocks)
  })
})

test('a refused session is reported with its reason, until the account behind the call is another', async () => {
  const { client } = clientFor(async () => Response.json({ reason: 'revoked' }, { status: 401 }))
  const heard: Unauthorized[] = []
  client.setUnauthorizedHandler(event => heard.push(event))
  const scoped = client.forCompany('b')
  expect([scoped.company, client.company]).toEqual(['b', 'a'])
  await failure(scoped.get('/x'))
  client.setCompany('c')
  await failure(scoped.get('/y'))
  expect(heard).toEqual([{ path: '/x', reason: 'revoked' }, { path: '/y', reason: 'revoked' }])
  client.setSession({ ...session, me: 'ola@a.no' })
  await failure(scoped.get('/z'))
  expect(heard).toHaveLength(2)
})

test.each([
  [new Response(null, { headers: { 'x-zelto-location': 'https://files/a?s=1' } }), 'https://files/a?s=1'],
  [new Response(null, { status: 302, headers: { location: '/b' } }), 'https://host/b'],
  [new Response('the file'), 'https://host/x?i=0'],
])('%o leads to %s', async (answer, address) => {
  expect(await clientFor(answer).client.resolveRedirect('/x', { i: 0 })).toBe(address)
})

test('equal calls share a route', () => {
  const id = '0b0e4ab2-3c1d-4E5f-8a9b-0c1d2e3f4a5b'
  expect(routeTemplate(`/api/conversations/${id}/messages/12?x=/1`)).toBe('/api/conversations/{id}/messages/{n}')
  expect(routeTemplate('/m/a%40b.no/a@b.no/x1')).toBe('/m/{email}/{email}/x1')
})

test('an upload may take longer than its time-out while it gets on', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('XMLHttpRequest', class extends EventTarget {
    status = 200
    statusText = 'OK'
    responseText = '{"done":true}'
    upload = new EventTarget()
    open = () => {}
    setRequestHeader = () => {}
    getAllResponseHeaders = () => 'content-type: application/json'
    abort = () => this.dispatchEvent(new Event('abort'))
    async send() {
      for (let loaded = 1; loaded <= 4; loaded += 1) {
        await new Promise(resolve => setTimeout(resolve, 20))
        this.upload.dispatchEvent(Object.assign(new Event('progress'), { lengthComputable: true, loaded, total: 4 }))
      }
      this.dispatchEvent(new Event('load'))
    }
  })
  const sent: number[] = []
  const client = new ApiClient()
  client.setSession({ baseUrl: 'https://x.example', cookie: '', me: 'a@b.no', company: '', createdAt: '' })
  const options = { timeoutMs: 50, onProgress: (bytes: number) => void sent.push(bytes) }
  const upload = client.post('/files', new Blob(['fire']), options)
  await vi.advanceTimersByTimeAsync(80)
  expect(await upload).toEqual({ done: true })
  expect(sent).toEqual([1, 2, 3, 4])
  vi.unstubAllGlobals()
})

test.each([
  [409, '{"message":" Sperret. ","error":"y"}', 'Sperret.'],
  [400, '{"error":"Ugyldig."}', 'Ugyldig.'],
  [403, '{"code":"guest_forbidden"}', 'Som gjest kan du lese og skrive i samtalen, men ikke endre den.'],
  [429, '{"error":"rate_limited"}', 'Gikk ikke.'],
  [502, '\n<html><h1>Bad Gateway</h1>', 'Gikk ikke.'],
  [502, '', 'Gikk ikke.'],
])('of a %i with %s, a person reads "%s"', async (status, body, text) => {
  const { client } = clientFor(new Response(body, { status, statusText: 'Refused' }))
  expect(errorText(await failure(client.get('/x')), 'Gikk ikke.')).toBe(text)
})

test('whoever asked for work that got no answer reads what we know of it', async () => {
  const unreachable = () => {
    const answer = Response.json({ error: 'Får ikke kontakt.' }, { status: 502, headers: { 'x-zelto-unreachable': '1' } })
    return clientFor(answer).client
  }
  const texts = [unreachable().get('/x'), unreachable().post('/x')]
    .map(async call => errorText(await failure(call), 'Det kan være gjort.'))
  expect(await Promise.all(texts)).toEqual(['Får ikke kontakt.', 'Det kan være gjort.'])
})

test('a person reads our own rules, and nothing that the engine says', () => {
  const errors = [
    new Error('Velg et selskap.'),
    new TypeError('x is undefined'),
    new Error('secure: no keys'),
    new ZeltoHttpError(0, 'Failed to fetch'),
  ]
  expect(errors.map(error => errorText(error, 'Gikk ikke.'))).toEqual(['Velg et selskap.', 'Gikk ikke.', 'Gikk ikke.', 'Gikk ikke.'])
})
