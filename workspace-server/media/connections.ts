/** Our end of a peer connection, and the texts in which both ends describe what they send. */
import { networkInterfaces } from 'node:os'
import { TrickleRequest, type SignalTarget } from '@livekit/protocol'
import { RTCPeerConnection, RTCRtpCodecParameters, RTCRtpHeaderExtensionParameters, RTP_EXTENSION_URI } from 'werift'
import type { Send } from './signalling.ts'

export const OPUS = { mimeType: 'audio/opus', clockRate: 48_000, channels: 2, payloadType: 111 }
export const VP8 = { mimeType: 'video/VP8', clockRate: 90_000, payloadType: 96 }
/** Receivers may ask for lost packets and for whole frames. */
const REQUESTS = [{ type: 'nack' }, { type: 'nack', parameter: 'pli' }]

const extension = (name: keyof typeof RTP_EXTENSION_URI) =>
  new RTCRtpHeaderExtensionParameters({ uri: RTP_EXTENSION_URI[name] })

/** The client is told the ways that lead here, as they are found. `target` says which of its connections is meant. */
export function createConnection(target: SignalTarget, send: Send): RTCPeerConnection {
  const address = ownAddress()
  const connection = new RTCPeerConnection({
    codecs: {
      audio: [new RTCRtpCodecParameters({ ...OPUS, parameters: 'minptime=10;useinbandfec=1;usedtx=1' })],
      video: [new RTCRtpCodecParameters({ ...VP8, rtcpFeedback: REQUESTS })],
    },
    headerExtensions: {
      audio: [extension('sdesMid'), extension('audioLevelIndication')],
      video: [extension('sdesMid'), extension('sdesRTPStreamID')],
    },
    bundlePolicy: 'max-bundle',
    // No question goes to the internet, and machines without a network find the way too.
    iceServers: [],
    iceLite: true,
    iceUseIpv6: false,
    // A single address, from which answers come as well. Clients try one after another, 50 ms each.
    iceInterfaceAddresses: { udp4: address },
    iceAdditionalHostAddresses: [address],
    // So the first way that leads here is good. Clients say only 50 ms later that they take it.
    iceFilterStunResponse: question => Boolean(question.setAttribute('USE-CANDIDATE', null)),
  })
  connection.onIceCandidate.subscribe(candidate => {
    if (!candidate) return
    const candidateInit = JSON.stringify(candidate.toJSON())
    send({ case: 'trickle', value: new TrickleRequest({ candidateInit, target }) })
  })
  return connection
}

/** Clients run on this machine, which may be without a network. */
const ownAddress = () =>
  Object.values(networkInterfaces()).flat().find(one => one?.family === 'IPv4' && !one.internal)?.address ?? '127.0.0.1'

/** Takes a new description of our side, and answers it as Chromium reads it. */
export async function describe(connection: RTCPeerConnection, kind: 'offer' | 'answer'): Promise<string> {
  // The one who begins the encryption is `werift` or the client, and `werift` would wait for 100 ms before it does.
  if (kind === 'answer') for (const transport of connection.dtlsTransports) transport.role = 'server'
  const description = kind === 'offer' ? await connection.createOffer() : await connection.createAnswer()
  await connection.setLocalDescription(description)
  const { sdp } = connection.localDescription!
  // "ice-lite" counts only at the top.
  const lite = sdp.replaceAll('a=ice-lite\r\n', '').replace('t=0 0\r\n', 't=0 0\r\na=ice-lite\r\n')
  // In a bundle, port 0 means that a section is gone for good, and ours are only idle.
  return lite.replace(/^(m=(?:audio|video)) 0 /gm, '$1 9 ')
}

/** A line of sound or picture in a client's offer. */
export type Section = { mid: string; cid: string; sends: boolean }

export function readSections(offer: string): Section[] {
  return offer
    .split('\r\nm=')
    .slice(1)
    .flatMap(section => {
      const mid = /^a=mid:(\S+)/m.exec(section)?.[1]
      const cid = /^a=msid:\S+ (\S+)/m.exec(section)?.[1]
      // The name stays when sending ends.
      return mid && cid ? [{ mid, cid, sends: /^a=(sendonly|sendrecv)\b/m.test(section) }] : []
    })
}
