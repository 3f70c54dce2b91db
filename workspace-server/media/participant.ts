/*
 * Joins one client's signalling socket to its two media connections, upstream for what it sends
 * and downstream for what it receives. Requests come in through `answer`; tracks, data and
 * loudness come in through the callbacks of the upstream, and go on to the others by way of the
 * room. A track is first announced, then published when the upstream reports it as sent. `info` is
 * one object, changed in place and sent out anew after changes, so it must be up to date before
 * the others are told. Every way out ends in `leave`.
 */
import {
  ClientConfigSetting,
  ClientConfiguration,
  DisconnectReason,
  JoinResponse,
  LeaveRequest,
  LeaveRequest_Action,
  ParticipantInfo_State,
  ParticipantPermission,
  ParticipantUpdate,
  Pong,
  ServerInfo,
  SignalTarget,
  TrackInfo,
  TrackPublishedResponse,
  TrackType,
  TrackUnpublishedResponse,
  type AddTrackRequest,
  type ParticipantInfo,
} from '@livekit/protocol'
import type { WebSocket } from 'ws'
import type { Seat } from '../core/media.ts'
import { OPUS, VP8 } from './connections.ts'
import { stamp } from './data.ts'
import { createDownstream } from './downstream.ts'
import { infoOf, newId, type Room } from './room.ts'
import { openSignalling, PING_SECONDS, SILENCE_SECONDS, type Request, type Send } from './signalling.ts'
import { createTrack, type Track } from './tracks.ts'
import { createUpstream } from './upstream.ts'

/** What clients take for the version of the server; it decides how they speak to us. */
const VERSION = { version: '1.8.0', protocol: 15 }

export type Participant = {
  info: ParticipantInfo
  send: Send
  sendData(channel: string, bytes: Uint8Array): void
  /** What the others receive of them. */
  tracks(): Track[]
  /**
   * Called by the others when they publish, with their sid, from which the client learns whose
   * track it is.
   */
  receive(track: Track, ownerSid: string): void
  unreceive(track: Track): void
  /**
   * The room calls this after it has added the person.
   */
  enter(): void
  leave(): void
  /** Shows them out, and says why. */
  dismiss(reason: DisconnectReason): void
  /** Leaves them without a word, as a network does that breaks. */
  cut(): void
}

/** One person in a room, with all that their client asks for. */
export function createParticipant(seat: Seat, socket: WebSocket, room: Room): Participant {
  const info = infoOf(seat)
  info.isPublisher = true
  info.permission = new ParticipantPermission({ canSubscribe: true, canPublish: true, canPublishData: true })
  /** By the names that the client gave them. The others see a track once it is being sent. */
  const announced = new Map<string, Track>()
  // Has the same keys as `announced`. Packets are passed on for these tracks alone, and newcomers
  // are given them through `tracks`.
  const sent = new Map<string, Track>()

  // Wrapped in functions because `answer` and `leave` are constants declared further down; they
  // are looked up when an event arrives.
  const signalling = openSignalling(socket, { on: request => answer(request), gone: () => leave() })
  const { send } = signalling
  const downstream = createDownstream(send)
  const upstream = createUpstream(send, {
    sends: cids => {
      // `cids` is the full set being sent now, so comparing it with `sent` gives both what is new
      // and what has ended.
      for (const [cid, track] of announced) if (cids.has(cid) && !sent.has(cid)) publish(cid, track)
      for (const [cid, track] of sent) if (!cids.has(cid)) unpublish(cid, track)
    },
    packet: (cid, size, packet) => sent.get(cid)?.take(packet, size),
    loudness: level => room.speakers.hear(info.sid, level),
    data: (channel, bytes) => {
      // Stamped once for everybody: `info` has the sid and identity that belong to the seat,
      // whatever the client wrote into the packet.
      const message = stamp(bytes, info)
      for (const other of room.others(participant)) {
        if (message.isFor(other.info.identity)) other.sendData(channel, message.bytes)
      }
    },
  })

  const tellOthers = () =>
    room.tell({ case: 'update', value: new ParticipantUpdate({ participants: [info] }) }, participant)

  const publish = (cid: string, track: Track) => {
    sent.set(cid, track)
    // Comes before `tellOthers`, so that the others hear of the track before it is offered to
    // them.
    info.tracks.push(track.info)
    tellOthers()
    for (const other of room.others(participant)) other.receive(track, info.sid)
  }
  const unpublish = (cid: string, track: Track) => {
    // Forgotten here too, so the client has to announce a track again before the same cid can be
    // published once more.
    announced.delete(cid)
    sent.delete(cid)
    info.tracks = info.tracks.filter(({ sid }) => sid !== track.info.sid)
    for (const other of room.others(participant)) other.unreceive(track)
    send({ case: 'trackUnpublished', value: new TrackUnpublishedResponse({ trackSid: track.info.sid }) })
    tellOthers()
  }

  // Being async, it turns a throw, such as from a malformed candidate, into a rejection, which the
  // signalling reports while the socket stays open. Requests without a case here are passed over.
  const answer = async (request: Request) => {
    switch (request.case) {
      case 'offer':
        return upstream.answer(request.value)
      case 'answer':
        return downstream.answered(request.value)
      case 'trickle': {
        const candidate = JSON.parse(request.value.candidateInit) as { candidate?: string }
        // An empty one says that there are no more.
        if (!candidate.candidate) return
        const side = request.value.target === SignalTarget.PUBLISHER ? upstream : downstream
        return side.addCandidate(candidate)
      }
      case 'addTrack': {
        // Nobody else hears of it yet; the client gets the sid that belongs to its cid.
        const track = createTrack(trackInfo(request.value), upstream.askForKeyFrame)
        announced.set(request.value.cid, track)
        const value = new TrackPublishedResponse({ cid: request.value.cid, track: track.info })
        return send({ case: 'trackPublished', value })
      }
      case 'mute': {
        const { sid, muted } = request.value
        // Looks among the announced, which also hold the published, so a track can be muted before
        // it is sent. `info.tracks` holds the same object, so the update carries the change.
        const track = [...announced.values()].find(one => one.info.sid === sid)
        if (!track) return
        track.info.muted = muted
        return tellOthers()
      }
      case 'trackSetting':
        return downstream.set(request.value)
      case 'pingReq': {
        const value = new Pong({ lastPingTimestamp: request.value.timestamp, timestamp: BigInt(Date.now()) })
        return send({ case: 'pongResp', value })
      }
      case 'leave':
        return leave()
    }
  }

  let here = true
  const leave = () => {
    // Closing the socket below leads to `gone`, which calls this again. Without the flag the
    // others would be told twice, and the room would report a second departure.
    if (!here) return
    here = false
    info.state = ParticipantInfo_State.DISCONNECTED
    for (const track of sent.values()) for (const other of room.others(participant)) other.unreceive(track)
    tellOthers()
    // May close the room, if this was the last person in it, so the others are told before.
    room.left(participant)
    signalling.close()
    upstream.close()
    downstream.close()
  }

  const participant: Participant = {
    info,
    send,
    sendData: upstream.sendData,
    receive: downstream.add,
    unreceive: downstream.remove,
    tracks: () => [...sent.values()],
    enter() {
      // Goes out before the tracks below, since adding one leads to an offer, and the client must
      // know the room first.
      send({
        case: 'join',
        value: new JoinResponse({
          room: room.info,
          participant: info,
          otherParticipants: room.infos(participant),
          serverVersion: VERSION.version,
          serverInfo: new ServerInfo(VERSION),
          subscriberPrimary: false,
          // Whoever lost the connection joins anew; nothing is kept of the old one.
          clientConfiguration: new ClientConfiguration({ resumeConnection: ClientConfigSetting.DISABLED }),
          pingInterval: PING_SECONDS,
          pingTimeout: SILENCE_SECONDS,
          enabledPublishCodecs: [OPUS, VP8].map(({ mimeType }) => ({ mime: mimeType })),
        }),
      })
      tellOthers()
      // Those who publish later call `receive` themselves. All that are added in this loop are in
      // place before the first offer is written.
      for (const other of room.others(participant)) {
        for (const track of other.tracks()) downstream.add(track, other.info.sid)
      }
    },
    leave,
    dismiss(reason) {
      // Has to come before `leave`, which closes the socket; nothing is sent on a closed one.
      send({ case: 'leave', value: new LeaveRequest({ reason, action: LeaveRequest_Action.DISCONNECT }) })
      leave()
    },
    // No `leave` here: the socket's close event brings it about, as with a real break.
    cut: () => socket.terminate(),
  }
  return participant
}

/**
 * Whatever isn't audio counts as VP8. The layers are kept because a receiver's largest size is
 * chosen from their widths; two or more of them mean simulcast.
 */
function trackInfo(wanted: AddTrackRequest): TrackInfo {
  const { type, name, muted, source, width, height, disableDtx, disableRed, layers, stream } = wanted
  return new TrackInfo({
    sid: newId('TR'),
    mimeType: (type === TrackType.AUDIO ? OPUS : VP8).mimeType,
    simulcast: layers.length > 1,
    type,
    name,
    muted,
    source,
    width,
    height,
    disableDtx,
    disableRed,
    layers,
    stream,
  })
}
