import { SessionDescription, SignalTarget, TrackType, type UpdateTrackSettings } from '@livekit/protocol'
import { RtpPacket, type RTCPeerConnection } from 'werift'
import { createConnection, describe } from './connections.ts'
import { report } from './report.ts'
import type { Send } from './signalling.ts'
import type { Track } from './tracks.ts'

type Reception = ReturnType<Track['receive']> & { wanted: boolean; end(): void }

/** The connection on which one person receives the others. It begins with the first track that there is. */
export function createDownstream(send: Send) {
  let connection: RTCPeerConnection | undefined
  const received = new Map<Track, Reception>()
  let offers = 0
  /** One offer at a time: what changes meanwhile goes into the next one. */
  let state: 'settled' | 'offered' | 'changed' = 'settled'

  const offer = async () => {
    if (!connection) return
    if (state !== 'settled') {
      state = 'changed'
      return
    }
    state = 'offered'
    // Tracks that come together go into one offer.
    await new Promise(resolve => setImmediate(resolve))
    if (!connection) return
    const sdp = await describe(connection, 'offer')
    offers += 1
    send({ case: 'offer', value: new SessionDescription({ type: 'offer', sdp, id: offers }) })
  }

  return {
    add(track: Track, ownerSid: string) {
      connection ??= createConnection(SignalTarget.SUBSCRIBER, send)
      const kind = track.info.type === TrackType.AUDIO ? 'audio' : 'video'
      const transceiver = connection.addTransceiver(kind, { direction: 'sendonly' })
      // Else the place of a track that ended early may go to one of another kind, which no client accepts.
      transceiver.usedForSender = true
      const { sender } = transceiver
      // By this the client knows whose track it is, and which.
      sender.streamIds = [`${ownerSid}|${track.info.sid}`]
      const reception: Reception = {
        wanted: true,
        ...track.receive({
          // Earlier packets would be lost, and with them the frame that the picture begins with.
          isReady: () =>
            reception.wanted &&
            transceiver.currentDirection === 'sendonly' &&
            sender.transport?.state === 'connected',
          take: (header, payload) => void sender.sendRtp(new RtpPacket(header, payload)).catch(report),
        }),
        end() {
          transceiver.setDirection('inactive')
          // The place stays for as long as the connection; what was sent there goes.
          losses.unSubscribe()
        },
      }
      const losses = sender.onPictureLossIndication.subscribe(reception.refresh)
      received.set(track, reception)
      offer().catch(report)
    },
    remove(track: Track) {
      const reception = received.get(track)
      if (!reception) return
      received.delete(track)
      reception.stop()
      reception.end()
      offer().catch(report)
    },
    /** Clients tell what they show, and how large. */
    set({ trackSids, disabled, width }: UpdateTrackSettings) {
      for (const [track, reception] of received) {
        if (!trackSids.includes(track.info.sid)) continue
        reception.wanted = !disabled
        reception.fit(width)
      }
    },
    async answered({ sdp }: SessionDescription) {
      await connection?.setRemoteDescription({ type: 'answer', sdp })
      const again = state === 'changed'
      state = 'settled'
      if (again) await offer()
    },
    addCandidate: (candidate: object) => connection?.addIceCandidate(candidate),
    close() {
      for (const { stop } of received.values()) stop()
      received.clear()
      connection?.close().catch(report)
      connection = undefined
    },
  }
}
