/** The two tones of calls, made of a few sine waves. */

export type TonePattern = {
  /** `at` and `duration` in seconds. */
  tones: readonly { frequency: number; at: number; duration: number; gain: number }[]
  /** Seconds from one beginning to the next. */
  period: number
}

/** Somebody calls me. */
export const ringingTone: TonePattern = {
  tones: [
    { frequency: 587.33, at: 0, duration: 0.22, gain: 0.18 },
    { frequency: 880, at: 0.24, duration: 0.3, gain: 0.18 },
    { frequency: 587.33, at: 0.62, duration: 0.22, gain: 0.18 },
    { frequency: 880, at: 0.86, duration: 0.3, gain: 0.18 },
  ],
  period: 3,
}

/** It rings at the other end. */
export const ringbackTone: TonePattern = {
  tones: [{ frequency: 425, at: 0, duration: 1, gain: 0.06 }],
  period: 5,
}

/** Short ramps at both ends of a tone: without them it clicks. */
const RAMP_S = 0.02
const AHEAD_S = 0.05

export function scheduleTones(context: AudioContext, to: AudioNode, { tones }: TonePattern, from: number): void {
  for (const { frequency, at, duration, gain } of tones) {
    const start = from + at
    const end = start + duration
    const wave = context.createOscillator()
    const volume = context.createGain()
    wave.frequency.value = frequency
    volume.gain.setValueAtTime(0, start)
    volume.gain.linearRampToValueAtTime(gain, start + RAMP_S)
    volume.gain.setValueAtTime(gain, Math.max(start + RAMP_S, end - RAMP_S))
    volume.gain.linearRampToValueAtTime(0, end)
    wave.connect(volume).connect(to)
    wave.start(start)
    wave.stop(end + RAMP_S)
  }
}

/** Answers how to stop. Where a page may not or can't play sound, it stays silent. */
export function playTones(pattern: TonePattern, createContext = () => new AudioContext()): () => void {
  let timer: ReturnType<typeof setInterval> | undefined
  let stopped = false
  const start = async () => {
    const context = createContext()
    const close = () => void context.close().catch(() => undefined)
    stop = close
    if (context.state === 'suspended') await context.resume()
    if (stopped) return
    const play = () => scheduleTones(context, context.destination, pattern, context.currentTime + AHEAD_S)
    play()
    timer = setInterval(play, pattern.period * 1000)
  }
  let stop = () => {}
  start().catch((error: unknown) => console.warn('No tone for this call:', error))
  return () => {
    stopped = true
    clearInterval(timer)
    stop()
  }
}
