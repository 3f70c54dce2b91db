import { SessionDescription, SignalTarget } from '@livekit/protocol'
import {
  PictureLossIndication,
  RTP_EXTENSION_URI,
  RtcpPayloadSpecificFeedback,
  rtpHeaderExtensionsParser,
  type RTCDataChannel,
  type RtpPacket,
} from 'werift'
import { createConnection, describe, readSections, type Section } from './connections.ts'
import { report } from './report.ts'
import type { Send } from './signalling.ts'

type Listener = {
  /** Which tracks the client sends from now on, by the names that it gave them. */
  sends(cids: ReadonlySet<string>): void
  /** A packet of one of them; `size` tells the sizes of a picture apart. */
  packet(cid: string, size: string, packet: RtpPacket): void
  /** How loud somebody speaks, from 0 to 1. */
  loudness(level: number): void
  data(channel: string, bytes: Uint8Array): void
}

/** The connection on which one person sends: sound, pictures, and data in both directions. */
export function createUpstream(send: Send, listener: Listener) {
  const connection = createConnection(SignalTarget.PUBLISHER, send)
  const channels = new Map<string, RTCDataChannel>()
  let sections = new Map<string, Section>()
  /** Packets say where they belong only until the client knows that we have understood. */
  const places = new Map<number, { mid: string; size: string }>()

  connection.onDataChannel.subscribe(channel => {
    channels.set(channel.label, channel)
    channel.onMessage.subscribe(data => {
      try {
        listener.data(channel.label, Buffer.from(data))
      } catch (error) {
        report(error)
      }
    })
  })

  const onPacket = (packet: RtpPacket) => {
    const { ssrc, extensions } = packet.header
    const about = rtpHeaderExtensionsParser(extensions, connection.extIdUriMap)
    const mid: unknown = about[RTP_EXTENSION_URI.sdesMid]
    if (typeof mid === 'string') {
      const size: unknown = about[RTP_EXTENSION_URI.sdesRTPStreamID]
      places.set(ssrc, { mid, size: typeof size === 'string' ? size : '' })
    }
    const place = places.get(ssrc)
    const section = place && sections.get(place.mid)
    if (!section) return
    const sound = about[RTP_EXTENSION_URI.audioLevelIndication] as { level: number } | undefined
    // 0 is the loudest, 127 is silence.
    if (sound) listener.loudness(1 - sound.level / 127)
    listener.packet(section.cid, place.size, packet)
  }
  let listens = false

  return {
    async answer({ sdp, id }: SessionDescription) {
      await connection.setRemoteDescription({ type: 'offer', sdp })
      const answer = await describe(connection, 'answer')
      if (!listens) connection.dtlsTransports[0]?.onRtp.subscribe(onPacket)
      listens = true
      sections = new Map(readSections(sdp).map(section => [section.mid, section]))
      send({ case: 'answer', value: new SessionDescription({ type: 'answer', sdp: answer, id }) })
      listener.sends(new Set([...sections.values()].filter(({ sends }) => sends).map(({ cid }) => cid)))
    },
    addCandidate: (candidate: object) => connection.addIceCandidate(candidate),
    askForKeyFrame(mediaSsrc: number) {
      const feedback = new PictureLossIndication({ senderSsrc: 1, mediaSsrc })
      connection.dtlsTransports[0]?.sendRtcp([new RtcpPayloadSpecificFeedback({ feedback })]).catch(report)
    },
    sendData(label: string, bytes: Uint8Array) {
      const channel = channels.get(label)
      if (channel?.readyState === 'open') channel.send(Buffer.from(bytes))
    },
    close: () => void connection.close().catch(report),
  }
}
