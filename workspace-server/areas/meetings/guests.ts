import { randomUUID } from 'node:crypto'
import { ndjson, Refusal } from '../../core/answers.ts'
import type { App, Core } from '../../core/core.ts'
import { optionalText, readBody, text } from '../../core/request.ts'
import { redeemInvite } from './invites.ts'
import type { Lobby } from './lobby.ts'
import { findRoom, openRoom, requireHost, requireLive, roomOf, ROOMS } from './rooms.ts'
import type { RoomRow } from './tables.ts'

const PAGE = '/mote/:code'
const LONGEST_NAME = 80

/** People without an account, who come by a link. */
export function guestRoutes(app: App, core: Core, lobby: Lobby) {
  const { events, media, webPages } = core

  app.post(`${ROOMS}/:code/guests/:guest`, async c => {
    const room = roomOf(c, core)
    requireHost(c, room)
    const { decision } = await readBody(c)
    if (decision !== 'admit' && decision !== 'deny') throw new Refusal(400, 'Velg om gjesten skal slippes inn.')
    if (!lobby.decide(room.join_code, c.req.param('guest'), decision)) throw new Refusal(404, 'Gjesten har gått.')
    return c.json({ ok: true })
  })

  // Nobody has to be signed in for what follows.
  const roomOfPage = (code: string) => {
    const room = findRoom(core, code)
    if (!room) throw new Refusal(404, 'Møtet finnes ikke.')
    requireLive(room)
    return room
  }
  const letIn = (room: RoomRow, guestId: string, name: string) => {
    openRoom(core, room)
    const token = media.token({ room: room.join_code, identity: `g:${guestId}`, name })
    return { event: 'admitted', token, livekit_url: media.url }
  }

  app.get(`${PAGE}/room`, c => c.json({ title: roomOfPage(c.req.param('code')).title ?? 'Møte' }))

  /** Answers at once or, line by line, when the host has decided. The guest waits for as long as they listen. */
  app.post(`${PAGE}/guests`, async c => {
    const room = roomOfPage(c.req.param('code'))
    const body = await readBody(c)
    const name = text(body.name).trim().slice(0, LONGEST_NAME)
    if (!name) throw new Refusal(400, 'Skriv navnet ditt.')
    if (room.guest_policy === 'closed') throw new Refusal(403, 'Møtet er ikke åpent for gjester.')
    const secret = optionalText(body.secret)
    if (secret) redeemInvite(core, room, secret)
    if (secret || room.guest_policy === 'open') return c.json(letIn(room, randomUUID(), name))

    return ndjson((write, close) => {
      const end = (event: object) => {
        write(event)
        close()
      }
      const leave = lobby.enter(room.join_code, name, optionalText(body.email) ?? null, (decision, guestId) =>
        // Others may have opened the meeting while the guest waited.
        end(decision === 'admit' ? letIn(roomOfPage(room.join_code), guestId, name) : { event: 'denied' }),
      )
      const stopListening = events.listen(signal => {
        // A quiet end would leave the guest waiting for a decision that can't come any more.
        if (signal.kind === 'closing') close(new Error('The workspace has closed'))
        else if (signal.kind === 'meeting-ended' && signal.code === room.join_code) end({ event: 'ended' })
      })
      write({ event: 'waiting' })
      return () => {
        leave()
        stopListening()
      }
    })
  })

  /** Clients whom the media room refuses ask here whether they may try again. */
  app.get('/rtc/validate', c => {
    c.header('Access-Control-Allow-Origin', '*')
    return media.seatOf(c.req.query('access_token') ?? '') ? c.text('') : c.text('Møtet er avsluttet.', 401)
  })

  webPages.add('/mote', 'Møte', ({ pathname }) => {
    const room = findRoom(core, pathname.slice('/mote/'.length))
    return room ? { title: room.title ?? 'Møte', site_name: 'Zelto' } : null
  })
}
