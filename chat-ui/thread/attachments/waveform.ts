export const BARS = 36

/** The heights of a voice message's bars, in pixels. The same message looks the same on every device. */
export function waveform(seed: string): number[] {
  let hash = 2_166_136_261
  for (let at = 0; at < seed.length; at += 1) hash = Math.imul(hash ^ seed.charCodeAt(at), 16_777_619) >>> 0
  return Array.from({ length: BARS }, () => {
    hash = (hash ^ (hash << 13)) >>> 0
    hash = (hash ^ (hash >>> 17)) >>> 0
    hash = (hash ^ (hash << 5)) >>> 0
    const share = (hash % 1000) / 1000
    return 4 + 20 * (0.25 + 0.75 * share ** 2)
  })
}
