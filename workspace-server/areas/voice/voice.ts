/*
 * Serves the routes for calls with the assistant and keeps the calls in memory by id. A client
 * starts a call, opens its live stream to get events, and sends sound through one long upload or
 * in single requests. Typed text, page context and the outcome of a navigation come through the
 * control route. The routes check who owns the call and leave the rest to the call itself.
 */
import { randomUUID } from 'node:crypto'
import { ndjson, Refusal } from '../../core/answers.ts'
import type { Area, Call as Request } from '../../core/core.ts'
import { readBody, text, type Body } from '../../core/request.ts'
import { spokenAnswer, type Destination } from './answers.ts'
import { createVoiceCall, type VoiceCall } from './call.ts'

const PATH = '/api/team-chat/voice'
const MAX_SECONDS = 180
/** Whoever hasn't opened the live stream by then has gone. */
const OPEN_WITHIN_MS = 15_000
/** So long a draft can still be sent after its call. */
const KEPT_MS = 600_000

/** Calls with the assistant: people speak or write, and hear the answer. */
export const voiceArea: Area = {
  routes(app, core) {
    const { assistant, clock, people, voiceTrial } = core
    // `assistant` was taken from core before this line replaces it. Asking core.assistant here
    // instead would call this same function without end.
    core.assistant = question => spokenAnswer(core, question) ?? assistant(question)
    const calls = new Map<string, VoiceCall>()

    /** The caller's own, also when it is over. */
    const find = (c: Request, id: unknown) => {
      const call = calls.get(text(id))
      // An unknown id and somebody else's call get the same answer.
      if (call?.me !== c.var.me) throw new Refusal(404, 'Samtalen med Nuvra finnes ikke.')
      return call
    }
    const findRunning = (c: Request, id: unknown) => {
      const call = find(c, id)
      if (call.isOver()) throw new Refusal(409, 'Samtalen med Nuvra er avsluttet.')
      return call
    }

    app.post(`${PATH}/start`, async c => {
      const { company } = await readBody(c)
      people.requireCompany(c.var.me, text(company))
      const now = clock.now()
      // Old calls are cleared only when somebody starts a new one. Both ages count from the start
      // of the call: one never opened is ended once it is more than 15 seconds old, but stays in
      // the map until it is more than 600 seconds old.
      for (const [id, call] of calls) {
        if (!call.isOpen() && now - call.startedAt > OPEN_WITHIN_MS) call.end()
        if (call.isOver() && now - call.startedAt > KEPT_MS) calls.delete(id)
      }
      // One running call for each person, whatever the company. The loop above has to come first,
      // or a call that was never opened would still block its owner.
      if ([...calls.values()].some(call => call.me === c.var.me && !call.isOver())) {
        throw new Refusal(429, 'rate_limited')
      }
      const id = randomUUID()
      calls.set(id, createVoiceCall(core, { me: c.var.me, company: text(company), maxSeconds: MAX_SECONDS }))
      return c.json({
        call_id: id,
        model: 'lokal',
        max_seconds: MAX_SECONDS,
        input_rate: 16_000,
        output_rate: 24_000,
        ...voiceTrial.abilities,
      })
    })

    app.post(`${PATH}/live`, async c => {
      const { call_id, history, page_context } = await readBody(c)
      const call = findRunning(c, call_id)
      // open() returns the call's cleanup, which is handed on to ndjson as the result of this
      // function.
      return ndjson((write, close) => call.open(write, close, { context: page_context as Body, history }))
    })

    app.post(`${PATH}/uplink`, async c => {
      let call: VoiceCall | null = null
      for await (const line of linesOf(c.req.raw.body)) {
        if (!call) {
          // The first line is read only for its call_id; sound is taken from the second line on.
          // The request is answered when the upload ends or the call is over.
          call = findRunning(c, line.call_id)
          call.acknowledge()
        } else if (call.isOver()) break
        else if (line.type === 'audio') call.hear(text(line.pcm))
      }
      return c.json({})
    })

    app.post(`${PATH}/audio`, async c => {
      const { call_id, pcm } = await readBody(c)
      // The same sound without a lasting upload. It doesn't call acknowledge(), so no
      // transport_ready comes from here.
      findRunning(c, call_id).hear(text(pcm))
      return c.json({})
    })

    app.post(`${PATH}/control`, async c => {
      const body = await readBody(c)
      const call = findRunning(c, body.call_id)
      // A result counts as success only when ok is exactly true; other values count as a page that
      // failed to open.
      if (body.type === 'context') call.setContext(body.page_context as Body, readDestinations(body.destinations))
      else if (body.type === 'text') call.say(text(body.text))
      else if (body.type === 'result') call.settle(text(body.request_id), body.ok === true)
      else throw new Refusal(400, 'Ukjent beskjed.')
      return c.json({})
    })

    app.post(`${PATH}/confirm`, async c => {
      const { body, call_id, draft_id, version } = await readBody(c)
      // Uses find and not findRunning, because a draft may be confirmed after its call is over.
      find(c, call_id).sendDraft(text(draft_id), version, text(body))
      return c.json({})
    })

    app.post(`${PATH}/stop`, async c => {
      const { call_id } = await readBody(c)
      const call = calls.get(text(call_id))
      // A call that is unknown or belongs to somebody else is passed over without an error, so
      // stopping twice does no harm.
      if (call?.me === c.var.me) call.end()
      return c.json({})
    })
  },
}

function readDestinations(value: unknown): Destination[] {
  if (!Array.isArray(value)) return []
  // An entry without an id is dropped, since the id is what a navigation names.
  return value.map((one: Body) => ({ id: text(one?.id), label: text(one?.label) })).filter(({ id }) => id)
}

/** What a client uploads, as it comes. Ends when the client goes. */
async function* linesOf(body: ReadableStream<Uint8Array> | null): AsyncIterable<Body> {
  if (!body) return
  const decoder = new TextDecoder()
  let rest = ''
  try {
    for await (const chunk of body as unknown as AsyncIterable<Uint8Array>) {
      // A chunk may end in the middle of a line or a character. `stream: true` holds back half a
      // character, and `rest` holds back half a line: the chunks `{"a":1}\n{"b"` and `:2}\n` give
      // one object each time. A last line without a line break is not yielded.
      const lines = (rest + decoder.decode(chunk, { stream: true })).split('\n')
      rest = lines.pop()!
      for (const line of lines) if (line.trim()) yield JSON.parse(line) as Body
    }
  } catch (error) {
    if (error instanceof SyntaxError) throw new Refusal(400, 'Ugyldig forespørsel.')
    // The upload was cut, as at the end of every call.
  }
}
