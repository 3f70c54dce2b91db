import { TrackType, VideoQuality, type TrackInfo } from '@livekit/protocol'
import { RtpHeader, Vp8RtpPayload, type RtpPacket } from 'werift'
import { createNumbering } from './numbering.ts'

/** A picture comes in up to three sizes at once, here the largest first. Sound and small pictures have one, unnamed. */
const SIZES = ['f', 'h', 'q', '']
const SIZE_OF = {
  [VideoQuality.HIGH]: 'f',
  [VideoQuality.MEDIUM]: 'h',
  [VideoQuality.LOW]: 'q',
  [VideoQuality.OFF]: '',
}
/** A size has been switched off when the others have sent so many frames without it. A still screen sends few. */
const MISSED_FRAMES = 10
/** One that comes back has to last: each change is a moment in which the picture stands. */
const TRIAL_MS = 5_000
const KEY_FRAME_PAUSE_MS = 500

export type Track = ReturnType<typeof createTrack>
type Arrival = { ssrc: number; missed: number; trustedFrom: number; askedAt: number }

/** What somebody receives of a track, and how. */
type Target = {
  /** Whoever isn't ready misses what comes meanwhile. */
  isReady(): boolean
  take(header: RtpHeader, payload: Buffer): void
}
type Receiver = Target & { numbering: ReturnType<typeof createNumbering>; size?: string; largest: string }

/** A microphone, a camera or a screen: takes its packets and hands them to everybody who receives it. */
export function createTrack(info: TrackInfo, askForKeyFrame: (ssrc: number) => void) {
  const isPicture = info.type === TrackType.VIDEO
  const arrivals = new Map<string, Arrival>()
  const receivers = new Set<Receiver>()

  const ask = (size: string | undefined, now = Date.now()) => {
    const arrival = arrivals.get(size ?? '')
    if (!isPicture || !arrival || now - arrival.askedAt < KEY_FRAME_PAUSE_MS) return
    arrival.askedAt = now
    askForKeyFrame(arrival.ssrc)
  }
  const note = (size: string, { ssrc, marker }: RtpHeader, now: number) => {
    const before = arrivals.get(size)
    if (before?.ssrc === ssrc && isComing(before)) before.missed = 0
    else arrivals.set(size, { ssrc, missed: 0, trustedFrom: before ? now + TRIAL_MS : now, askedAt: 0 })
    // The last packet of a frame.
    if (marker) for (const [other, arrival] of arrivals) if (other !== size) arrival.missed += 1
  }

  return {
    info,
    take({ header, payload }: RtpPacket, size: string) {
      const now = Date.now()
      note(size, header, now)
      for (const receiver of receivers) {
        if (!receiver.isReady()) {
          receiver.size = undefined
          continue
        }
        if (receiver.size !== size) {
          if (size !== chooseSize(arrivals, receiver, now)) continue
          // A picture goes over to another size with a whole frame, which is asked for.
          if (isPicture && !beginsKeyFrame(payload)) {
            ask(size, now)
            continue
          }
          receiver.numbering.change(header, now)
          receiver.size = size
        }
        receiver.take(new RtpHeader({ marker: header.marker, ...receiver.numbering.number(header, now) }), payload)
      }
    },
    /** Hands every packet on from now on. */
    receive(target: Target) {
      const numbering = createNumbering(isPicture ? 90_000 : 48_000)
      const receiver: Receiver = { ...target, numbering, largest: 'f' }
      receivers.add(receiver)
      return {
        /** For somebody who lost the picture. */
        refresh: () => ask(receiver.size),
        /** Nobody needs more of a picture than fits where it is shown. */
        fit(width: number) {
          const layers = info.layers.filter(layer => layer.width >= width).sort((a, b) => a.width - b.width)
          receiver.largest = SIZE_OF[layers[0]?.quality ?? VideoQuality.HIGH]
        },
        stop: () => void receivers.delete(receiver),
      }
    },
  }
}

const isComing = ({ missed }: Pick<Arrival, 'missed'>) => missed <= MISSED_FRAMES

/** The largest useful size that arrives; a larger one than now only when it can be trusted to stay. */
export function chooseSize(
  arrivals: ReadonlyMap<string, Pick<Arrival, 'missed' | 'trustedFrom'>>,
  { size, largest }: Pick<Receiver, 'size' | 'largest'>,
  now: number,
): string | undefined {
  const coming = SIZES.filter(one => arrivals.has(one) && isComing(arrivals.get(one)!))
  const useful = coming.filter(one => SIZES.indexOf(one) >= SIZES.indexOf(largest))
  const trusted = useful.find(one => one === size || now >= arrivals.get(one)!.trustedFrom)
  return trusted ?? useful.at(-1) ?? coming.at(-1)
}

function beginsKeyFrame(payload: Buffer): boolean {
  const { payloadHeaderExist, isKeyframe } = Vp8RtpPayload.deSerialize(payload)
  return payloadHeaderExist && isKeyframe
}
