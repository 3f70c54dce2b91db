/** Measures a sample of the page's server calls, so that the server can join its own trace to what a person felt. */
import { systemClock, type Clock } from '../clock.ts'
import type { ApiClient } from './client.ts'

export type SpanAttributes = Readonly<Record<string, string | number>>

/** One measured call: its header lets the server join its own trace, `finish` records it. */
export type Span = { traceparent: string; finish(attributes?: SpanAttributes): void }

export type FinishedSpan = {
  trace_id: string
  span_id: string
  parent_span_id: null
  name: string
  /** Milliseconds since the epoch. */
  start_ms: number
  end_ms: number
  attributes: SpanAttributes
}

/** Who measures. Nothing here may name a person. */
export type SpanIdentity = { app: string; appVersion?: string; platform?: string; transport?: string }
export type SpanSender = (spans: FinishedSpan[]) => Promise<unknown>

/** What a client needs of a recorder. */
export type Spans = {
  /** Null when this call isn't measured. */
  begin(name: string, attributes: SpanAttributes, force?: boolean): Span | null
}

/** Measures nothing. */
export const noSpans: Spans = { begin: () => null }

/** Where measured calls are sent; measuring that call too would never end. */
export const SPAN_UPLOAD_PATH = '/api/telemetry/client-spans'

const MOST_WAITING = 24
const FLUSH_MS = 30_000

/** Keeps finished spans and sends them in small batches. A failure here loses spans and never disturbs a call. */
export class SpanRecorder implements Spans {
  private identity: SpanIdentity | null = null
  private buffer: FinishedSpan[] = []
  private ratio = 0.05
  private timer: unknown = null
  private send: SpanSender | null = null
  private readonly random: () => number
  private readonly clock: Clock

  constructor(random: () => number = Math.random, clock: Clock = systemClock) {
    this.random = random
    this.clock = clock
  }

  /** The ratio is the share of the calls that are measured. */
  configure(identity: SpanIdentity, send: SpanSender, ratio?: number): void {
    this.identity = identity
    this.send = send
    if (ratio !== undefined && !Number.isNaN(ratio)) this.ratio = Math.min(1, Math.max(0, ratio))
    if (this.timer === null) this.planFlush()
  }

  stop(): void {
    this.clock.clearTimeout(this.timer)
    this.timer = null
  }

  sampled(force = false): boolean {
    return this.send !== null && (force || this.random() < this.ratio)
  }

  begin(name: string, attributes: SpanAttributes, force?: boolean): Span | null {
    if (!this.sampled(force)) return null
    const [trace_id, span_id, start_ms] = [newId(16), newId(8), this.clock.now()]
    return {
      traceparent: `00-${trace_id}-${span_id}-01`,
      finish: (more = {}) => this.record({
        trace_id,
        span_id,
        parent_span_id: null,
        name,
        start_ms,
        end_ms: this.clock.now(),
        attributes: { ...this.identityAttrs(), ...attributes, ...more },
      }),
    }
  }

  identityAttrs(): SpanAttributes {
    if (!this.identity) return {}
    const { app, appVersion, platform, transport } = this.identity
    return {
      'zelto.app': app,
      ...(appVersion && { 'zelto.app_version': appVersion }),
      ...(platform && { 'zelto.platform': platform }),
      ...(transport && { 'zelto.transport': transport }),
    }
  }

  record(span: FinishedSpan): void {
    this.buffer = [...this.buffer, span].slice(-MOST_WAITING)
    if (this.buffer.length >= MOST_WAITING) this.flush()
  }

  flush(): void {
    if (!this.send || this.buffer.length === 0) return
    const batch = this.buffer
    this.buffer = []
    // Lost spans are missing from a statistic, and that is all.
    this.send(batch).catch(() => undefined)
  }

  pending(): readonly FinishedSpan[] {
    return this.buffer
  }

  private planFlush(): void {
    this.timer = this.clock.setTimeout(() => {
      this.flush()
      this.planFlush()
    }, FLUSH_MS)
  }
}

/** Sends what was measured with the login of whoever is signed in by then. */
export function configureTelemetry(
  spans: SpanRecorder,
  client: () => ApiClient,
  identity: SpanIdentity,
  ratio?: number,
): void {
  spans.configure(identity, async batch => {
    if (client().session) await client().post(SPAN_UPLOAD_PATH, { spans: batch })
  }, ratio)
}

/** A random id in lower-case hex; one of zeros alone means "none". */
function newId(bytes: number): string {
  const drawn = crypto.getRandomValues(new Uint8Array(bytes))
  const id = Array.from(drawn, byte => byte.toString(16).padStart(2, '0')).join('')
  return /^0+$/.test(id) ? newId(bytes) : id
}

/** A request path without the parts that name a person or a record, so that equal calls count together. */
export function routeTemplate(path: string): string {
  return (path || '/')
    .replace(/\?.*$/s, '')
    .split('/')
    .map(segment => {
      if (/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(segment)) return '{id}'
      if (/^\d+$/.test(segment)) return '{n}'
      return /@|%40/i.test(segment) ? '{email}' : segment
    })
    .join('/')
}
