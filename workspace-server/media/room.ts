/*
 * Keeps who is in one meeting and passes messages between them. Connected people are participants
 * with a socket; silent ones are just an entry that clients are shown. Participants report
 * loudness to `speakers`, and a timer turns it into news for the clients and the listener. The
 * timer runs from creation until `close`.
 */
import { randomBytes } from 'node:crypto'
import {
  ParticipantInfo,
  ParticipantInfo_Kind,
  ParticipantInfo_State,
  ParticipantUpdate,
  Room as RoomInfo,
  SpeakersChanged,
} from '@livekit/protocol'
import type { Caption, Seat } from '../core/media.ts'
import { captionPackets, RELIABLE } from './data.ts'
import type { Participant } from './participant.ts'
import type { Answer } from './signalling.ts'
import { createSpeakers } from './speakers.ts'

const SPEAKERS_MS = 400

export type Room = ReturnType<typeof createRoom>

type Listener = { spoke(identity: string): void; left(person: Participant): void }

/** Everybody in one meeting. */
export function createRoom(name: string, { spoke, left }: Listener) {
  const people = new Set<Participant>()
  /** Those without a connection of their own, such as the transcriber. */
  const silent = new Map<string, ParticipantInfo>()
  const speakers = createSpeakers()
  // In whole seconds, as `BigInt` throws on a fraction: 1,500 ms become 1.
  const info = new RoomInfo({ sid: newId('RM'), name, creationTime: BigInt(Math.floor(Date.now() / 1000)) })

  const tell = (answer: Answer, except?: Participant) => {
    for (const person of people) if (person !== except) person.send(answer)
  }
  const showSilent = (one: ParticipantInfo) =>
    tell({ case: 'update', value: new ParticipantUpdate({ participants: [one] }) })

  const timer = setInterval(() => {
    // `sum` starts the count afresh, so it is called here and nowhere else.
    const { speaking, changes } = speakers.sum()
    if (changes.length) tell({ case: 'speakersChanged', value: new SpeakersChanged({ speakers: changes }) })
    // Repeats at each tick for as long as somebody speaks. Whoever has left meanwhile is no longer
    // among `people` and is skipped.
    for (const person of people) if (speaking.has(person.info.sid)) spoke(person.info.identity)
  }, SPEAKERS_MS)

  return {
    info,
    speakers,
    tell,
    // A copy, so people may leave while a caller goes through it.
    others: (me: Participant) => [...people].filter(person => person !== me),
    infos: (except: Participant) => [
      ...[...people].filter(person => person !== except).map(person => person.info),
      ...silent.values(),
    ],
    find: (identity: string) => [...people].find(person => person.info.identity === identity),
    enter(person: Participant) {
      people.add(person)
      person.enter()
    },
    left(person: Participant) {
      // Must come first: the listener asks `isEmpty` to decide whether the room ends.
      people.delete(person)
      left(person)
    },
    enterSilently(seat: Seat) {
      const one = infoOf(seat)
      one.kind = ParticipantInfo_Kind.AGENT
      silent.set(seat.identity, one)
      showSilent(one)
    },
    leaveSilently(identity: string) {
      const one = silent.get(identity)
      // Usual for people with a connection, as this is called for whoever leaves.
      if (!one) return
      silent.delete(identity)
      one.state = ParticipantInfo_State.DISCONNECTED
      showSilent(one)
    },
    caption(speaker: string, caption: Caption) {
      for (const packet of captionPackets(speaker, caption)) {
        // One packet goes to everybody before the next, which keeps header, text and trailer in
        // order for each.
        for (const person of people) person.sendData(RELIABLE, packet)
      }
    },
    // The silent don't count, so a room with nobody else in it can end.
    isEmpty: () => people.size === 0,
    close: () => clearInterval(timer),
  }
}

/** How clients know somebody from the moment in which they come. */
export function infoOf({ identity, name }: Seat): ParticipantInfo {
  // The sid is new each time; who comes back keeps the identity alone.
  return new ParticipantInfo({
    sid: newId('PA'),
    identity,
    name,
    state: ParticipantInfo_State.ACTIVE,
    joinedAt: BigInt(Math.floor(Date.now() / 1000)),
  })
}

/** Clients tell by the first two letters what an id is for. */
export function newId(prefix: 'PA' | 'RM' | 'TR'): string {
  // Nine bytes make exactly twelve characters, without padding.
  return `${prefix}_${randomBytes(9).toString('base64url')}`
}
