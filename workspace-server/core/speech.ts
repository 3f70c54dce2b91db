/** Ears and a voice for calls with the assistant. Sound is 16-bit samples, low byte first, on one channel. */
export type Speech = {
  /** Listens to one call. The answered function takes its sound, piece by piece. */
  hear(rate: number, on: Hearing): (pcm: Buffer) => void
  /** Says a text, in pieces of any length. */
  speak(text: string, rate: number): Iterable<Buffer> | AsyncIterable<Buffer>
}

export type Hearing = {
  /** Somebody has begun to speak. */
  began(): void
  /** They have finished. `remark`: something the person should know about how this was understood. */
  said(text: string, remark?: string): void
}

/** What a test can change about calls. */
export const createVoiceTrial = () => ({
  /** What people are taken to say, one after the other and then again. */
  says: [
    'Hva er nytt?',
    'Hva sa Jonas sist?',
    'Svar Jonas at jeg tar det i morgen',
    'Ja, send den',
    'Gå til innstillinger',
    'Åpne samtalen med Marte',
  ],
  /** What the service can do, as clients are told at the start of a call. */
  abilities: { assistant_context: true, live_controls: true, streaming_uplink: true, navigation_tools: true },
  /** When the last pieces of sound came, in milliseconds since the epoch. */
  heardAt: [] as number[],
})
export type VoiceTrial = ReturnType<typeof createVoiceTrial>

/** Of full loudness. */
const THRESHOLD = 0.015
/** A door that closes is no word. */
const SHORTEST_SOUND = 0.06
const SILENCE = 0.7
const FRAME = 0.02

/** Nothing here recognises speech: every stretch of sound counts as the next of some lines, and a tone answers. */
export function createExampleSpeech(trial: VoiceTrial): Speech {
  return {
    hear(rate, on) {
      let sound = 0
      let silence = 0
      let isSpeaking = false
      let isFirst = true
      let rest: Buffer = Buffer.alloc(0)
      const frame = Math.round(rate * FRAME) * 2
      return pcm => {
        rest = Buffer.concat([rest, pcm])
        let at = 0
        for (; at + frame <= rest.length; at += frame) {
          if (loudness(rest.subarray(at, at + frame)) > THRESHOLD) {
            sound += FRAME
            silence = 0
          } else {
            silence += FRAME
            if (!isSpeaking) sound = 0
          }
          if (!isSpeaking && sound >= SHORTEST_SOUND) {
            isSpeaking = true
            on.began()
          }
          if (!isSpeaking || silence < SILENCE) continue
          isSpeaking = false
          sound = 0
          const remark = isFirst ? 'Den lokale tjenesten forstår ikke tale. Den later som om du sa dette.' : undefined
          isFirst = false
          const line = trial.says.shift()
          if (line === undefined) continue
          trial.says.push(line)
          on.said(line, remark)
        }
        rest = rest.subarray(at)
      }
    },
    speak: hum,
  }
}

function loudness(frame: Buffer): number {
  let sum = 0
  for (let at = 0; at < frame.length; at += 2) sum += (frame.readInt16LE(at) / 32_768) ** 2
  return Math.sqrt(sum / (frame.length / 2))
}

const SECONDS_A_LETTER = 0.06
/** Whole waves in every letter, so that words follow each other without a click. */
const PITCH = 13 / SECONDS_A_LETTER
const SOFTLY = 0.08
/** In seconds; uneven, so that a player who leaves gaps is caught. */
const PIECES = [0.11, 0.037, 0.2, 0.063, 0.15]

/** One soft tone that goes on from piece to piece, so that every gap can be heard. */
function* hum(text: string, rate: number): Iterable<Buffer> {
  const length = Math.round(text.length * SECONDS_A_LETTER * rate)
  for (let at = 0, piece = 0; at < length; piece += 1) {
    const samples = Math.min(Math.round(PIECES[piece % PIECES.length]! * rate), length - at)
    const pcm = Buffer.alloc(samples * 2)
    for (let index = 0; index < samples; index += 1) {
      const value = Math.sin((2 * Math.PI * PITCH * (at + index)) / rate) * SOFTLY
      pcm.writeInt16LE(Math.round(value * 32_767), index * 2)
    }
    at += samples
    yield pcm
  }
}
