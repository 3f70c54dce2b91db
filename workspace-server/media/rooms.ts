import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { DisconnectReason } from '@livekit/protocol'
import { WebSocketServer } from 'ws'
import type { Media, Seat } from '../core/media.ts'
import { createParticipant } from './participant.ts'
import { createRoom, type Room } from './room.ts'

const REASONS = { removed: DisconnectReason.PARTICIPANT_REMOVED, closed: DisconnectReason.ROOM_DELETED }

export type MediaRooms = ReturnType<typeof createMediaRooms>

/** The rooms in which somebody is, in step with what the workspace knows of them. */
export function createMediaRooms(media: Media) {
  const server = new WebSocketServer({ noServer: true })
  const rooms = new Map<string, Room>()

  const roomOf = (name: string): Room => {
    const known = rooms.get(name)
    if (known) return known
    const room = createRoom(name, {
      spoke: identity => media.spoke(name, identity),
      left({ info: { identity } }) {
        media.leave(name, identity)
        if (!room.isEmpty()) return
        room.close()
        rooms.delete(name)
      },
    })
    rooms.set(name, room)
    // Whoever is there without a connection was put there by the workspace itself.
    for (const seat of media.people(name)) room.enterSilently(seat)
    return room
  }

  media.listen(event => {
    const room = rooms.get(event.room)
    switch (event.kind) {
      case 'came':
        if (!room?.find(event.identity)) room?.enterSilently(event)
        return
      case 'left':
        room?.leaveSilently(event.identity)
        if (event.why === 'cut') room?.find(event.identity)?.cut()
        else if (event.why !== 'gone') room?.find(event.identity)?.dismiss(REASONS[event.why])
        return
      case 'caption':
        room?.caption(event.speaker, event.caption)
    }
  })

  return {
    connect(seat: Seat, request: IncomingMessage, socket: Duplex, head: Buffer) {
      server.handleUpgrade(request, socket, head, connection => {
        // The same person from another place, or after a break: the others see them leave first, and then come.
        rooms.get(seat.room)?.find(seat.identity)?.dismiss(DisconnectReason.DUPLICATE_IDENTITY)
        const room = roomOf(seat.room)
        room.enter(createParticipant(seat, connection, room))
        media.enter(seat)
      })
    },
  }
}
