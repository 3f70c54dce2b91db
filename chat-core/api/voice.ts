/** Calls with the assistant: the live stream brings events, the uplink carries the microphone. */
import { systemClock, type Clock } from '../clock.ts'
import { isRecord, recordOf } from '../values.ts'
import type { ApiClient } from './client.ts'
import { postNdjsonStream } from './ndjson.ts'
import { defaultTransport } from './transport.ts'

export type VoiceCall = {
  callId: string
  model: string
  maxSeconds: number
  /** Samples a second, of the microphone and of the assistant's speech. */
  inputRate: number
  outputRate: number
  assistantContext: boolean
  liveControls: boolean
  streamingUplink: boolean
  navigationTools: boolean
}

/** A message that the assistant has written and that waits for the person's yes. */
export type VoiceDraft = {
  draft_id: string
  version: number
  body: string
  /** The name of whoever gets it. */
  recipient: string
  /** The slug of the company, or `direct`. */
  company: string
}

export type VoiceEvent = { type: string; [field: string]: unknown }

/** What the live stream begins with. */
export type VoicePayload = {
  page_context: Readonly<Record<string, string>>
  history: readonly { role: string; text: string }[]
}

export type VoiceControl =
  | { type: 'context'; page_context: Readonly<Record<string, string>>; destinations: readonly { id: string; label: string }[] }
  | { type: 'text'; text: string }
  | { type: 'result'; request_id: string; ok: boolean }

const PATH = '/api/team-chat/voice'

export async function startVoiceCall(client: ApiClient, company: string): Promise<VoiceCall> {
  const answer = await client.post(`${PATH}/start`, { company })
  const call = recordOf(answer)
  // Nothing could be said in a call without a name, nor could it be ended.
  if (typeof call.call_id !== 'string' || !call.call_id) throw new Error('voice: the call has no id')
  const positive = (value: unknown, otherwise: number) => (typeof value === 'number' && value > 0 ? value : otherwise)
  return {
    callId: call.call_id,
    model: typeof call.model === 'string' ? call.model : '',
    maxSeconds: positive(call.max_seconds, 180),
    inputRate: positive(call.input_rate, 16_000),
    outputRate: positive(call.output_rate, 24_000),
    assistantContext: call.assistant_context === true,
    liveControls: call.live_controls === true,
    streamingUplink: call.streaming_uplink === true,
    navigationTools: call.navigation_tools === true,
  }
}

/** Resolves when the server ends the call. */
export function openVoiceLive(
  client: ApiClient,
  callId: string,
  onEvent: (event: VoiceEvent) => void,
  signal: AbortSignal,
  payload: VoicePayload,
): Promise<void> {
  return postNdjsonStream(
    client.url(`${PATH}/live`),
    client.headers(),
    { call_id: callId, ...payload },
    event => {
      if (isRecord(event) && typeof event.type === 'string') onEvent(event as VoiceEvent)
    },
    { signal, fetcher: client.fetcher },
  )
}

export async function postVoiceAudio(client: ApiClient, callId: string, pcm: string): Promise<void> {
  await client.post(`${PATH}/audio`, { call_id: callId, pcm })
}

export async function sendVoiceControl(client: ApiClient, callId: string, message: VoiceControl): Promise<void> {
  await client.post(`${PATH}/control`, { ...message, call_id: callId })
}

/** Fails with 409 when the draft is no longer the newest. The same one again is no second message. */
export async function confirmVoiceDraft(client: ApiClient, callId: string, draft: VoiceDraft): Promise<void> {
  const { body, draft_id, version } = draft
  await client.post(`${PATH}/confirm`, { call_id: callId, draft_id, version, body })
}

export async function stopVoiceCall(client: ApiClient, callId: string): Promise<void> {
  await client.post(`${PATH}/stop`, { call_id: callId })
}

/** One long upload. It may be used once the server has said on the live stream that it arrives. */
export type VoiceUplink = {
  /** False when it can't be used: the sound then goes another way. */
  ready: Promise<boolean>
  acknowledge(): void
  push(pcm: string): void
  close(): void
}

const ACKNOWLEDGED_WITHIN_MS = 2500
/** Two seconds of sound that nobody takes: the line is too slow, and leaving some out would garble the words. */
const MOST_WAITING = 50

export function openVoiceUplink(
  client: ApiClient,
  callId: string,
  onBroken: () => void,
  clock: Clock = systemClock,
): VoiceUplink {
  const upload = new AbortController()
  const encoder = new TextEncoder()
  let lines!: ReadableStreamDefaultController<Uint8Array>
  const body = new ReadableStream<Uint8Array>({ start: controller => void (lines = controller) }, { highWaterMark: MOST_WAITING })
  const write = (line: object) => lines.enqueue(encoder.encode(`${JSON.stringify(line)}\n`))
  let isAcknowledged = false
  let isClosed = false
  let settle: (ready: boolean) => void = () => {}
  const ready = new Promise<boolean>(done => {
    settle = done
  })
  const timer = clock.setTimeout(close, ACKNOWLEDGED_WITHIN_MS)

  function close() {
    if (isClosed) return
    isClosed = true
    clock.clearTimeout(timer)
    settle(false)
    upload.abort()
  }
  function breakOff() {
    const wasInUse = isAcknowledged && !isClosed
    close()
    if (wasInUse) onBroken()
  }

  write({ call_id: callId })
  void send().then(breakOff, breakOff)
  return {
    ready,
    acknowledge() {
      if (isClosed) return
      isAcknowledged = true
      clock.clearTimeout(timer)
      settle(true)
    },
    push(pcm) {
      if (!isAcknowledged || isClosed) return
      if ((lines.desiredSize ?? 0) <= 0) breakOff()
      else write({ type: 'audio', pcm })
    },
    close,
  }

  /** Not through `request`, which gives up on a server that takes its time to answer. */
  async function send() {
    const init: RequestInit & { duplex: 'half' } = {
      method: 'POST',
      headers: client.headers({ 'Content-Type': 'application/x-ndjson' }),
      body,
      duplex: 'half',
      signal: upload.signal,
      credentials: client.credentials,
    }
    const response = await (client.fetcher ?? defaultTransport)(client.url(`${PATH}/uplink`), init)
    await response.body?.cancel()
  }
}
