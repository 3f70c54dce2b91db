import { accountId } from '../../common/account.ts'
import { FORWARDED_LOCATION, SERVER_UNREACHABLE } from '../../common/bridge.ts'
import type { Again } from '../flights.ts'
import { readJson } from '../values.ts'
import { isGateExempt, pageGate, type RateLimitGate } from './rateLimit.ts'
import { pageServerClock, type ServerClock } from './serverClock.ts'
import { noSpans, routeTemplate, SPAN_UPLOAD_PATH, type Spans } from './telemetry.ts'
import { defaultTransport, progressFetcher, type Transport, type UploadProgress } from './transport.ts'
import type { Session } from './types.ts'

export type Query = Readonly<Record<string, string | number | boolean | null | undefined>>

export type RequestOptions = {
  query?: Query
  /** Sent as JSON; a form, a blob or bytes are sent as they are. */
  body?: unknown
  headers?: Readonly<Record<string, string>>
  signal?: AbortSignal
  /** How long the server may take to begin its answer. */
  timeoutMs?: number
  /** Answers the response itself. */
  raw?: boolean
  /** The answer, or a part of it, is sent back or handed on, and keeps its nulls for that. */
  asReceived?: boolean
  /** Of a form, a blob or bytes. */
  onProgress?: UploadProgress
  /** Measures this call even when it isn't in the sample. */
  forceTrace?: boolean
}
type RawOptions = RequestOptions & { raw: true }

/** A 401 answer: whoever owns the session decides what becomes of it. */
export type Unauthorized = { path: string; reason: string }
export type UnauthorizedHandler = (event: Unauthorized) => void

/** What the clients of one page share. */
export type ClientWorld = { gate: RateLimitGate; serverClock: ServerClock; spans: Spans }

/** A server call that failed. Its message may be a developer's English: `errorText` has what a person reads. */
export class ZeltoHttpError extends Error {
  override readonly name = 'ZeltoHttpError'
  /** 0: no answer came. */
  readonly status: number
  readonly code: string | undefined
  readonly body: unknown

  constructor(status: number, message: string, body?: unknown) {
    super(message)
    this.status = status
    this.body = body
    const code = field(body, 'code')
    this.code = typeof code === 'string' ? code : undefined
  }

  get isAuth(): boolean {
    return this.status === 401 || this.status === 403
  }

  /** Trying again later may help. */
  get isTransient(): boolean {
    return this.status === 0 || this.status === 429 || this.status >= 500
  }

  get isRateLimited(): boolean {
    return this.status === 429
  }
}

const fileChanged = 'Filen er endret. Velg den på nytt.'

/** What was picked has been saved again or is gone, and no further try can read it. It counts as refused. */
export class FileChanged extends ZeltoHttpError {
  constructor() {
    super(400, fileChanged, { message: fileChanged, detail: fileChanged })
  }
}

/** The engine gives out a file only as it was when it was picked. */
export const isReadable = (file: Blob): Promise<boolean> => file.slice(0, 1).arrayBuffer().then(() => true, () => false)

/** For questions whether there is something: a server that doesn't have it says no. Other failures leave that open. */
export function noWhenMissing(error: unknown): false {
  if (whenToAskAgain(error) !== 'never') throw error
  return false
}

/** Whether another answer can be hoped for after this failure. A refusal may be a short one, and is mostly for good. */
export function whenToAskAgain(error: unknown): Again {
  if (!(error instanceof ZeltoHttpError)) return 'never'
  if (error.isTransient) return 'soon'
  if (error.status === 401) return 'login'
  return error.isAuth ? 'later' : 'never'
}

/** No answer or a broken one: nobody knows whether the work was done. */
export const isUnanswered = (error: unknown): boolean =>
  error instanceof ZeltoHttpError && (error.status === 0 || error.status >= 500)

/** Nothing reached the server, or nothing came back. */
export const isNetworkFailure = (error: unknown): boolean => error instanceof ZeltoHttpError && error.status === 0

/** The desktop process answers in the server's place when it can't reach it. */
const statusOf = ({ headers, status }: Response) => (headers.has(SERVER_UNREACHABLE) ? 0 : status)

/** Every call of the page to the server, for one signed-in account and, when asked, for one company. */
export class ApiClient {
  session: Session | null = null
  fetcher: Transport | null
  onUnauthorized: UnauthorizedHandler | null = null
  readonly world: ClientWorld

  constructor(fetcher: Transport | null = null, world: Partial<ClientWorld> = {}) {
    this.fetcher = fetcher
    this.world = {
      gate: world.gate ?? pageGate,
      serverClock: world.serverClock ?? pageServerClock,
      spans: world.spans ?? noSpans,
    }
  }

  setFetcher(fetcher: Transport | null): void {
    this.fetcher = fetcher
  }

  setSession(session: Session | null): void {
    this.session = session
  }

  /** The same account, seen from one company. */
  forCompany(company: string): ApiClient {
    const scoped = new ApiClient(this.fetcher, this.world)
    const session = this.session
    scoped.session = session && { ...session, company }
    scoped.onUnauthorized = event => {
      // A late 401 of the account before must not end the session of the one that is active now.
      if (isSameLogin(this.session, session)) this.onUnauthorized?.(event)
    }
    return scoped
  }

  getSession(): Session | null {
    return this.session
  }

  setCompany(company: string): void {
    if (this.session) this.session = { ...this.session, company }
  }

  setUnauthorizedHandler(handler: UnauthorizedHandler | null): void {
    this.onUnauthorized = handler
  }

  get company(): string {
    return this.session?.company ?? ''
  }

  get me(): string {
    return this.session?.me ?? ''
  }

  get baseUrl(): string {
    return this.session?.baseUrl ?? ''
  }

  get gate(): RateLimitGate {
    return this.world.gate
  }

  url(path: string, query: Query = {}): string {
    const origin = (this.session?.apiOrigin || this.baseUrl).replace(/\/+$/, '') || UNREACHABLE
    const url = new URL(`${origin}${path.startsWith('/') ? '' : '/'}${path}`)
    for (const [name, value] of Object.entries(query)) {
      if (value !== undefined && value !== null && value !== '') url.searchParams.set(name, String(value))
    }
    return url.href
  }

  headers(extra: Readonly<Record<string, string>> = {}): Record<string, string> {
    const headers: Record<string, string> = { Accept: 'application/json', 'X-Zelto-Client': 'zelto-chat', ...extra }
    const account = this.session && proxiedAccountId(this.session)
    if (account) headers['X-Zelto-Account'] = account
    if (this.session?.cookie) headers.Cookie = this.session.cookie
    return headers
  }

  /** A session that brings its cookie as text wants none of the page's own beside it. */
  get credentials(): 'omit' | 'include' {
    return this.session?.cookie ? 'omit' : 'include'
  }

  get(path: string, options: RawOptions): Promise<Response>
  get<T = unknown>(path: string, options?: RequestOptions): Promise<T>
  get(path: string, options?: RequestOptions): Promise<unknown> {
    return this.request('GET', path, options)
  }

  post<T = unknown>(path: string, body?: unknown, options?: RequestOptions): Promise<T> {
    return this.request('POST', path, { ...options, body })
  }

  patch<T = unknown>(path: string, body?: unknown, options?: RequestOptions): Promise<T> {
    return this.request('PATCH', path, { ...options, body })
  }

  put<T = unknown>(path: string, body?: unknown, options?: RequestOptions): Promise<T> {
    return this.request('PUT', path, { ...options, body })
  }

  del<T = unknown>(path: string, options?: RequestOptions): Promise<T> {
    return this.request('DELETE', path, options)
  }

  /** Answers the parsed JSON of a successful answer (null for an empty one); fails with a `ZeltoHttpError`. */
  request(method: string, path: string, options: RawOptions): Promise<Response>
  request<T = unknown>(method: string, path: string, options?: RequestOptions): Promise<T>
  async request(method: string, path: string, options: RequestOptions = {}): Promise<unknown> {
    const response = await this.send(method, path, options)
    if (options.raw) {
      this.report(response, path)
      if (!response.ok && response.status !== 304) throw new ZeltoHttpError(statusOf(response), response.statusText)
      return response
    }
    const body = parseBody(await readText(response), options.asReceived ? JSON.parse : readJson)
    this.report(response, path, body)
    refusePage(response)
    if (!response.ok) {
      const status = statusOf(response)
      // The desktop process says then that it couldn't connect, and the work may be done all the same.
      const told = status === 0 && method !== 'GET' ? null : body
      throw new ZeltoHttpError(status, messageOf(response, told), told)
    }
    return body
  }

  /** The address that a GET of the path leads to: stored files lie behind short-lived signed addresses. */
  async resolveRedirect(path: string, query?: Query): Promise<string> {
    const url = this.url(path, query)
    const init = { method: 'GET', headers: this.headers(), credentials: this.credentials }
    const response = await (this.fetcher ?? defaultTransport)(url, init).catch(fail)
    this.report(response, path)
    // Only the address was asked for; the file itself need not come along.
    response.body?.cancel().catch(() => undefined)
    // The desktop process hides redirects to other origins in this header.
    const target = response.headers.get(FORWARDED_LOCATION)
      ?? (response.status >= 300 && response.status < 400 ? response.headers.get('location') : null)
    if (target) return new URL(target, url).href
    if (!response.ok) throw new ZeltoHttpError(response.status, response.statusText)
    return response.url || url
  }

  private async send(method: string, path: string, options: RequestOptions): Promise<Response> {
    const { body, signal, onProgress } = options
    const isRawBody = isFormOrBytes(body)
    const route = routeTemplate(path)
    const about = { 'http.method': method, 'http.route': route }
    const span = route === SPAN_UPLOAD_PATH
      ? null
      : this.world.spans.begin(`client.${method} ${route}`, about, options.forceTrace)

    const controller = new AbortController()
    const abort = () => controller.abort(signal?.reason)
    if (signal?.aborted) abort()
    else signal?.addEventListener('abort', abort)
    const startTimer = () =>
      setTimeout(
        () => controller.abort(new DOMException('The server did not answer in time', 'TimeoutError')),
        options.timeoutMs ?? DEFAULT_TIMEOUT_MS,
      )
    let timer = startTimer()
    // A large file on a slow line may take its time, as long as it gets on.
    const showProgress = onProgress && ((sent: number, total: number) => {
      clearTimeout(timer)
      timer = startTimer()
      onProgress(sent, total)
    })
    const transport = this.fetcher ?? defaultTransport
    const asked = Date.now()
    try {
      const response = await (isRawBody && showProgress ? progressFetcher(showProgress, transport) : transport)(
        this.url(path, options.query),
        {
          method,
          headers: this.headers({
            ...(body !== undefined && !isRawBody && { 'Content-Type': 'application/json' }),
            ...options.headers,
            ...(span && { traceparent: span.traceparent }),
          }),
          body: isRawBody ? body : JSON.stringify(body),
          signal: controller.signal,
          credentials: this.credentials,
        },
      )
      this.world.serverClock.hear(response.headers.get('date'), asked, Date.now())
      span?.finish({ 'http.status_code': response.status })
      return response
    } catch (error) {
      span?.finish({ error: (error instanceof Error && error.name) || 'network' })
      if (!controller.signal.aborted && !(await isWhole(body))) throw new FileChanged()
      return fail(error)
    } finally {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
    }
  }

  /** Tells of limits and lost sessions before the caller hears of the failure. */
  private report(response: Response, path: string, body?: unknown): void {
    if (response.status === 429 && !isGateExempt(path, body)) {
      this.gate.recordRetryAfter(response.headers.get('retry-after'))
    }
    if (response.status === 401) {
      const reason = field(body, 'reason')
      this.onUnauthorized?.({ path, reason: typeof reason === 'string' ? reason : '' })
    }
  }
}

/** A client of its own for a saved account, for work beside the active one. */
export function clientForSession(session: Session, like?: ApiClient): ApiClient {
  const client = new ApiClient(like?.fetcher, like?.world)
  client.setSession(session)
  return client
}

/** The id by which the desktop process finds the account's cookies; null when the call doesn't pass through it. */
export function proxiedAccountId(session: Session): string | null {
  return /^zelto:\/\/app(\/env\/(stage|dev|prod))?$/.test(session.apiOrigin ?? '') ? accountId(session) : null
}

const DEFAULT_TIMEOUT_MS = 20_000
/** Nothing answers here, so that a call without an account fails like one without a network. */
const UNREACHABLE = 'https://signed-out.invalid'
/** An answer whose body stays silent for so long will not end any more. */
const SILENT_BODY_MS = 30_000

const KNOWN_ERRORS: Readonly<Record<string, string>> = {
  guest_forbidden: 'Som gjest kan du lese og skrive i samtalen, men ikke endre den.',
}

/** Whether the failure's message is our own text for this code. */
export const isKnownError = (code: unknown): code is string =>
  typeof code === 'string' && Object.hasOwn(KNOWN_ERRORS, code)

function messageOf(response: Response, body: unknown): string {
  const code = field(body, 'code')
  const error = field(body, 'error')
  return (isKnownError(code) && KNOWN_ERRORS[code])
    || (typeof error === 'string' && error)
    || response.statusText
    || `HTTP ${response.status}`
}

/** To the page, a file that can't be read any more looks like a line that is down. */
async function isWhole(body: unknown): Promise<boolean> {
  const parts = body instanceof FormData ? [...body.values()] : [body]
  const readable = await Promise.all(parts.map(part => !(part instanceof Blob) || isReadable(part)))
  return readable.every(Boolean)
}

function fail(error: unknown): never {
  throw new ZeltoHttpError(0, (error instanceof Error && error.message) || 'network error')
}

/** A connection that dies inside an answer would otherwise hold up every refresh that waits its turn behind it. */
async function readText(response: Response): Promise<string> {
  const reader = response.body?.getReader()
  if (!reader) return ''
  const decoder = new TextDecoder()
  let text = ''
  try {
    for (;;) {
      const { done, value } = await unlessSilent(reader.read())
      if (done) return text + decoder.decode()
      text += decoder.decode(value, { stream: true })
    }
  } catch (error) {
    reader.cancel().catch(() => undefined)
    return fail(error)
  }
}

/** Fails when nothing more of an answer's body comes. */
export async function unlessSilent<T>(read: Promise<T>): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const silence = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('client: the answer broke off')), SILENT_BODY_MS)
  })
  return Promise.race([read, silence]).finally(() => clearTimeout(timer))
}

function parseBody(text: string, parse: (text: string) => unknown): unknown {
  if (!text) return null
  try {
    return parse(text)
  } catch {
    return { error: text.slice(0, 200) }
  }
}

/** A login page or a network's welcome page says 200 too. Taken for an answer, it would lose what was sent. */
export function refusePage({ headers, ok }: Response): void {
  if (ok && /^text\/html\b/i.test(headers.get('content-type') ?? '')) {
    throw new ZeltoHttpError(0, 'a web page came in place of an answer')
  }
}

function isFormOrBytes(body: unknown): body is FormData | Blob | ArrayBuffer | Uint8Array<ArrayBuffer> {
  return body instanceof FormData || body instanceof Blob || body instanceof ArrayBuffer || ArrayBuffer.isView(body)
}

function isSameLogin(a: Session | null, b: Session | null): boolean {
  return a?.cookie === b?.cookie && a?.me === b?.me && a?.baseUrl === b?.baseUrl
}

function field(body: unknown, name: string): unknown {
  return typeof body === 'object' && body !== null ? (body as Record<string, unknown>)[name] : undefined
}

/** The client for an area that belongs to a company. `complaint` tells the person what is missing when there is none. */
export function inCompany(client: ApiClient, company: string, complaint = 'Velg et selskap.'): ApiClient {
  if (!company) throw new Error(complaint)
  return client.forCompany(company)
}
