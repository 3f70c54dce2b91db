/*
 * Lets people ring colleagues into a room and follow how the ringing goes. Starting a call creates
 * the room and its rings together; more people can be rung later while the room is live, and those
 * who are rung answer or decline their own ring. A stream tells a client only that its incoming
 * calls have changed, and the list itself is fetched from the incoming route. The rings are kept
 * by `createRings`, so the routes mainly check who may do what and shape the answers.
 */
import { ndjson, Refusal } from '../../core/answers.ts'
import type { App, Call, Core } from '../../core/core.ts'
import { ConnectionCut } from '../../core/faults.ts'
import { optionalText, readBody, texts, type Body } from '../../core/request.ts'
import { createRings, RING_SECONDS } from './rings.ts'
import { addRoom, requireLive, roomOf, seatIn } from './rooms.ts'
import type { RingRow } from './tables.ts'

const CALLS = '/api/mote/calls'
/**
 * Counted after duplicates and the caller are taken out.
 */
const MOST_CALLEES = 8
const PING_MS = 20_000
/** What a call between two is called: each sees the other's name. */
const PLAIN_TITLE = 'Samtale'

/** Calls: a room, and people who are rung to come there. */
export function callRoutes(app: App, core: Core) {
  const { conversations, db, events, faults, people } = core
  const rings = createRings(core)
  // Calls may have rung when the workspace was stopped.
  rings.watch()

  app.get(`${CALLS}/incoming`, c => c.json({ calls: rings.incoming(c.var.me), ring_seconds: RING_SECONDS }))

  app.get(`${CALLS}/events`, c =>
    ndjson((write, close) => {
      // The list as text, so that two states can be compared with a plain `!==`.
      const ringing = () => JSON.stringify(rings.incoming(c.var.me))
      let known = ringing()
      // An orderly end says 'bye' first. The simulated cut further down closes with an error and
      // no such word, so a client can tell the two apart.
      const end = () => {
        write({ event: 'bye' })
        close()
      }
      write({ event: 'hello' })
      const ping = setInterval(() => write({ event: 'ping' }), PING_MS)
      // Without this the timer alone would keep the Node process running.
      ping.unref()
      const stops = [
        events.listen(signal => {
          if (signal.kind === 'closing' || (signal.kind === 'signed-out' && signal.email === c.var.me)) return end()
          if (signal.kind !== 'rings') return
          // A 'rings' signal may concern other people's calls, so the client is told only when
          // this person's own list differs from the last one seen.
          const now = ringing()
          if (now !== known) write({ event: 'changed' })
          known = now
        }),
        faults.watch(c.req.raw, () => close(new ConnectionCut())),
        () => clearInterval(ping),
      ]
      return () => stops.forEach(stop => stop())
    }),
  )

  app.post(CALLS, async c => {
    const company = c.req.query('company') ?? ''
    if (!people.worksIn(c.var.me, company)) throw new Refusal(403, 'company_mismatch')
    const body = await readBody(c)
    // Checked before anything is stored, so a refused list of callees leaves no empty room behind.
    const callees = calleesOf(c, body, company)
    const context = optionalText(body.context_key) ?? null
    // The part after the first colon is the conversation's id: 'chat:42' looks up '42'. Without a
    // colon `indexOf` gives -1, and the whole key is used.
    const conversation = context && conversations.find(context.slice(context.indexOf(':') + 1))
    // In a direct conversation a title from the client is ignored.
    const title = conversation && conversation.kind === 'direct' ? PLAIN_TITLE : optionalText(body.title)
    const room = db.transaction(() => {
      const added = addRoom(core, c.var.me, company, {
        title: title ?? PLAIN_TITLE,
        context_kind: 'chat_conversation',
        context_key: context,
      })
      // Only an explicit `false` turns video off; leaving it out means video.
      rings.start(added, c.var.me, callees, body.with_video !== false)
      return added
    })
    return c.json({
      ...seatIn(core, c.var.me, room),
      company,
      rings: rings.of(room.join_code).map(ringRecord),
      ring_seconds: RING_SECONDS,
    })
  })

  app.post(`${CALLS}/:code/ring`, async c => {
    const room = roomOf(c, core)
    requireLive(room)
    const body = await readBody(c)
    // The callees must work in the room's company, whatever company the request names.
    const callees = calleesOf(c, body, room.company)
    rings.start(room, c.var.me, callees, body.with_video !== false)
    // Only the rings of those named in this request are returned, not everyone's in the room.
    return c.json({
      rings: rings.of(room.join_code).filter(ring => callees.includes(ring.callee)).map(ringRecord),
    })
  })

  app.get(`${CALLS}/:code`, c => {
    const { join_code: code, status } = roomOf(c, core)
    return c.json({ rings: rings.of(code).map(ringRecord), status })
  })

  /** My own ring there, as it stands. */
  const ringOf = (c: Call) => {
    const ring = rings.of(roomOf(c, core).join_code).find(({ callee }) => callee === c.var.me)
    if (!ring) throw new Refusal(404, 'Anropet finnes ikke.')
    return ring
  }
  app.post(`${CALLS}/:code/answer`, c => {
    const { code, callee, state } = ringOf(c)
    // A ring that is no longer ringing, perhaps answered on another device, is left as it is, and
    // its state is reported instead of an error.
    if (state !== 'ringing') return c.json({ already: true, ring: { state } })
    rings.answer(code, callee)
    return c.json({ already: false, ring: { state: 'answered' } })
  })
  app.post(`${CALLS}/:code/decline`, c => {
    const { code, callee } = ringOf(c)
    rings.decline(code, callee)
    return c.json({ ok: true })
  })
  app.post(`${CALLS}/:code/cancel`, c => {
    // Needs no ring of one's own, unlike answering and declining; the caller's address is passed
    // on with the room.
    rings.cancel(roomOf(c, core).join_code, c.var.me)
    return c.json({ ok: true })
  })

  const calleesOf = (c: Call, body: Body, company: string): string[] => {
    const callees = [...new Set(texts(body.callees).map(email => email.trim().toLowerCase()))].filter(
      email => email && email !== c.var.me,
    )
    if (!callees.length) throw new Refusal(400, 'Velg noen å ringe')
    if (callees.length > MOST_CALLEES) throw new Refusal(400, `En samtale kan ringe høyst ${MOST_CALLEES} personer`)
    // A conversation outside any company is no place where people work together.
    const colleagues = people.colleagues(company).map(({ email }) => email)
    // A single outsider refuses the whole list, so nobody is rung in part.
    if (callees.some(email => !colleagues.includes(email))) throw new Refusal(400, 'not_in_company')
    return callees
  }

  // The name is looked up at each answer and is empty when the person isn't found.
  const ringRecord = ({ callee, state, rings_until }: RingRow) => ({
    callee_email: callee,
    callee_name: people.find(callee)?.name ?? '',
    state,
    rings_until,
  })
}
