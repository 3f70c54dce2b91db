/** What people send each other beside sound and picture, and what the transcriber writes. */
import {
  DataPacket,
  DataStream_Chunk,
  DataStream_Header,
  DataStream_TextHeader,
  DataStream_Trailer,
} from '@livekit/protocol'
import { randomUUID } from 'node:crypto'
import type { Caption } from '../core/media.ts'

/** The channel on which nothing gets lost. */
export const RELIABLE = '_reliable'

/** Puts the true sender on a packet, wherever it names one; nobody speaks in another's name. */
export function stamp(bytes: Uint8Array, sender: { sid: string; identity: string }) {
  const packet = DataPacket.fromBinary(bytes)
  packet.participantSid = sender.sid
  packet.participantIdentity = sender.identity
  const recipients = [...packet.destinationIdentities]
  if (packet.value.case === 'user') {
    packet.value.value.participantSid = sender.sid
    packet.value.value.participantIdentity = sender.identity
    recipients.push(...packet.value.value.destinationIdentities)
  }
  return {
    bytes: packet.toBinary(),
    /** Without recipients it is for everybody. */
    isFor: (identity: string) => recipients.length === 0 || recipients.includes(identity),
  }
}

/** One state of a caption, as clients read it: a text stream in the speaker's name, a new one for every change. */
export function captionPackets(speaker: string, { id, text, final }: Caption): Uint8Array[] {
  const streamId = randomUUID()
  const packet = (value: DataPacket['value']) => new DataPacket({ participantIdentity: speaker, value }).toBinary()
  return [
    packet({
      case: 'streamHeader',
      value: new DataStream_Header({
        streamId,
        topic: 'lk.transcription',
        mimeType: 'text/plain',
        timestamp: BigInt(Date.now()),
        contentHeader: { case: 'textHeader', value: new DataStream_TextHeader() },
        attributes: { 'lk.segment_id': id, 'lk.transcription_final': String(final) },
      }),
    }),
    packet({ case: 'streamChunk', value: new DataStream_Chunk({ streamId, content: new TextEncoder().encode(text) }) }),
    packet({ case: 'streamTrailer', value: new DataStream_Trailer({ streamId }) }),
  ]
}
