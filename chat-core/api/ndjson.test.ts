import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { ApiClient } from './client.ts'
import { postNdjsonStream, runEventStream, type MakeXhr } from './ndjson.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A server whose connections the test plays by hand. */
function createServer() {
  const connections: { write(text: string | Uint8Array): void; end(): void; cut(): void; signal: AbortSignal }[] = []
  const answers: (Response | 'refused')[] = []
  const client = new ApiClient(async (_url, { signal }) => {
    const answer = answers.shift()
    if (answer === 'refused') throw new TypeError('refused')
    if (answer) return answer
    let body!: ReadableStreamDefaultController
    const stream = new ReadableStream({ start: controller => void (body = controller) })
    signal?.addEventListener('abort', () => body.error(signal.reason))
    connections.push({
      write: text => body.enqueue(typeof text === 'string' ? new TextEncoder().encode(text) : text),
      end: () => body.close(),
      cut: () => body.error(new TypeError('cut')),
      signal: signal!,
    })
    return new Response(stream)
  })
  const heard: string[] = []
  const start = () =>
    runEventStream(client, 'https://host/events', {
      onOpen: () => heard.push('open'),
      onClose: () => heard.push('close'),
      onLine: line => heard.push(line),
    }, { random: () => 0.5 })
  const settle = () => vi.advanceTimersByTimeAsync(0)
  return { answers, client, connections, heard, settle, start }
}

describe('an event stream', () => {
  test('passes whole lines, however the bytes were cut', async () => {
    const { connections, heard, settle, start } = createServer()
    const stop = start()
    await settle()
    const bytes = new TextEncoder().encode('\n{"ø":"😀"}\r\n\nnext\nhalf')
    for (const byte of bytes) connections[0]!.write(new Uint8Array([byte]))
    await settle()
    expect(heard).toEqual(['open', '{"ø":"😀"}', 'next'])
    stop()
    await settle()
    expect(connections[0]!.signal.aborted).toBe(true)
    expect(heard).toHaveLength(3)
    await vi.advanceTimersByTimeAsync(100_000)
    expect(connections).toHaveLength(1)
  })

  test('gives a connection up whose line has no end', async () => {
    const { connections, heard, settle, start } = createServer()
    const stop = start()
    await settle()
    const endless = new Uint8Array(1_000_000).fill(97)
    for (let part = 0; part < 20 && heard.at(-1) === 'open'; part++) {
      connections[0]!.write(endless)
      await settle()
    }
    expect(heard).toEqual(['open', 'close'])
    await vi.advanceTimersByTimeAsync(1000)
    connections[1]!.write('next\n')
    await settle()
    expect(heard.slice(2)).toEqual(['open', 'next'])
    stop()
  })

  test('waits longer after each failure, and begins anew after a good connection', async () => {
    const { answers, connections, heard, settle, start } = createServer()
    answers.push('refused', new Response('', { status: 503 }), 'refused', 'refused', 'refused', 'refused')
    const stop = start()
    for (const [tries, pause] of [1000, 2000, 5000, 10_000, 20_000, 20_000].entries()) {
      await vi.advanceTimersByTimeAsync(pause - 1)
      expect(answers).toHaveLength(5 - tries)
      await vi.advanceTimersByTimeAsync(1)
    }
    expect(heard).toEqual([...Array.from({ length: 6 }, () => 'close'), 'open'])

    // An hour with a sign of life now and then is a good connection, also when it breaks.
    for (let at = 0; at < 90; at++) {
      await vi.advanceTimersByTimeAsync(40_000)
      connections[0]!.write('\n')
    }
    connections[0]!.cut()
    await vi.advanceTimersByTimeAsync(1000)
    expect(connections).toHaveLength(2)
    expect(heard.slice(7)).toEqual(['close', 'open'])

    // One that ends after it worked is replaced at once and silently.
    await vi.advanceTimersByTimeAsync(6000)
    connections[1]!.end()
    await settle()
    expect(heard.slice(9)).toEqual(['open'])
    stop()
  })

  test('takes a new connection for one that has fallen silent', async () => {
    const { answers, connections, heard, settle, start } = createServer()
    const stop = start()
    await vi.advanceTimersByTimeAsync(59_000)
    connections[0]!.write('news\n')
    await vi.advanceTimersByTimeAsync(59_000)
    expect(connections).toHaveLength(1)
    answers.push('refused')
    await vi.advanceTimersByTimeAsync(1000)
    expect(connections[0]!.signal.aborted).toBe(true)
    expect(heard).toEqual(['open', 'news', 'close'])
    await vi.advanceTimersByTimeAsync(1000)
    connections[1]!.write('next\n')
    await settle()
    expect(heard.slice(3)).toEqual(['open', 'next'])
    stop()
  })

  test('does not storm a server that greets and hangs up', async () => {
    const { connections, settle, start } = createServer()
    const stop = start()
    await settle()
    for (const expected of [2, 2]) {
      connections.at(-1)!.write('hello\n')
      connections.at(-1)!.end()
      await settle()
      expect(connections).toHaveLength(expected)
    }
    await vi.advanceTimersByTimeAsync(1000)
    expect(connections).toHaveLength(3)
    stop()
  })

  test('ends while it waits for its next try', async () => {
    const { answers, connections, start } = createServer()
    answers.push('refused')
    const stop = start()
    await vi.advanceTimersByTimeAsync(500)
    stop()
    await vi.advanceTimersByTimeAsync(100_000)
    expect(connections).toHaveLength(0)
    expect(vi.getTimerCount()).toBe(0)
  })
})

describe('a posted stream', () => {
  const post = async (answer: Response) => {
    const events: unknown[] = []
    const fetcher = vi.fn(async () => answer)
    await postNdjsonStream('https://host/x', { Cookie: 'a=1' }, { q: 1 }, event => events.push(event), { fetcher })
    return { events, fetcher }
  }

  test('hands on every value, skips what is none, and takes a last line without an end', async () => {
    const { events, fetcher } = await post(new Response('{"a":1}\nnot json\n\n2\n{"b":2}'))
    expect(events).toEqual([{ a: 1 }, 2, { b: 2 }])
    const sent = expect.objectContaining({ body: '{"q":1}', credentials: 'omit' })
    expect(fetcher).toHaveBeenCalledWith('https://host/x', sent)
  })

  test('fails with the status', async () => {
    const failed = post(new Response('', { status: 500 }))
    await expect(failed).rejects.toMatchObject({ message: 'svarte 500', status: 500, transport: 'fetch' })
  })
})

describe('without streaming answers', () => {
  beforeEach(() => void vi.stubGlobal('Response', undefined))
  afterEach(() => void vi.unstubAllGlobals())

  /** A request object that shows its text in steps, then ends as told. */
  const xhr = (status: number, steps: string[], end: 'onload' | 'onerror' | 'ontimeout'): MakeXhr => () => {
    const request = {
      status,
      responseText: '',
      open() {},
      setRequestHeader() {},
      abort() {},
      send() {
        for (const step of steps) {
          request.responseText += step
          request.onprogress()
        }
        request[end]()
      },
      onprogress() {},
      onload() {},
      onerror() {},
      ontimeout() {},
    }
    return request as unknown as XMLHttpRequest
  }

  test.each([
    [xhr(200, ['{"a"', ':1}\n{"b":2}'], 'onload'), [{ a: 1 }, { b: 2 }], undefined],
    [xhr(500, ['{"a":1}\n'], 'onload'), [], { message: 'svarte 500', status: 500, transport: 'xhr' }],
    [xhr(200, ['{"a":1}\n'], 'onerror'), [{ a: 1 }], { message: 'forbindelsen ble brutt', status: 0 }],
    [xhr(200, [], 'ontimeout'), [], { message: 'tidsavbrudd', status: 0 }],
  ])('the text of the request object is read as it grows (%#)', async (makeXhr, expected, failure) => {
    const events: unknown[] = []
    const stream = postNdjsonStream('https://host/x', {}, {}, event => events.push(event), { makeXhr })
    await (failure ? expect(stream).rejects.toMatchObject(failure) : stream)
    expect(events).toEqual(expected)
  })
})
