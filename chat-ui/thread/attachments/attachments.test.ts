import { expect, test, vi } from 'vitest'
import { formatDuration } from '../../../chat-core/text/numbers.ts'
import { createAudioPlayer, type AudioState } from './audioPlayer.ts'
import { mediaBox } from './mediaBox.ts'
import { waveform } from './waveform.ts'

test.each([
  [{ width: 1920, height: 1080 }, undefined, 240, 135],
  [{ width: 1080, height: 1920 }, undefined, 180, 320],
  [{}, undefined, 240, 180],
  [{ width: 0, height: 5 }, 16 / 9, 240, 135],
])('media of %o gets its room before it has loaded', (size, ratio, width, height) => {
  expect(mediaBox(size, ratio)).toEqual({ width, height })
})

test('a voice message has the same bars everywhere', () => {
  const bars = waveform('abc')
  expect(bars).toHaveLength(36)
  expect(bars[0]).toBeCloseTo(9.00096, 6)
  expect(bars.every(height => height >= 9 && height <= 24)).toBe(true)
  expect([65, 45.4, 59.6].map(formatDuration)).toEqual(['1:05', '0:45', '1:00'])
})

/** Enough of an audio element: it plays what it was given, except addresses that ran out. */
class FakeAudio extends EventTarget {
  paused = true
  ended = false
  currentTime = 0
  duration = Number.NaN
  #src = ''
  get src() {
    return this.#src
  }
  set src(url: string) {
    this.#src = url
    this.paused = true
    queueMicrotask(() => {
      if (url.includes('old')) return void this.dispatchEvent(new Event('error'))
      this.duration = 65
      this.dispatchEvent(new Event('loadedmetadata'))
    })
  }
  async play() {
    this.paused = false
    this.dispatchEvent(new Event('playing'))
  }
  pause() {
    if (this.paused) return
    this.paused = true
    this.dispatchEvent(new Event('pause'))
  }
  removeAttribute() {}
}

function player(findUrl: (broken?: string) => Promise<string>) {
  const audio = new FakeAudio()
  const seen: { state?: AudioState } = {}
  const controls = createAudioPlayer({
    findUrl,
    onChange: state => (seen.state = state),
    createAudio: () => audio as unknown as HTMLAudioElement,
  })
  return { ...controls, audio, seen }
}

test('a voice message plays from a new address when the first ran out, and pauses the other', async () => {
  const findUrl = vi.fn(async (broken?: string) => (broken ? 'new' : 'old'))
  const [first, second] = [player(findUrl), player(async () => 'other')]
  first.toggle()
  await vi.waitFor(() => expect(first.seen.state).toMatchObject({ playing: true, duration: 65 }))
  expect(findUrl.mock.calls).toEqual([[undefined], ['old']])

  second.toggle()
  await vi.waitFor(() => expect(second.seen.state?.playing).toBe(true))
  expect(first.seen.state?.playing).toBe(false)
  first.seek(0.5)
  await vi.waitFor(() => expect(first.audio.currentTime).toBe(32.5))
  second.toggle()
  expect(second.seen.state?.playing).toBe(false)
})

test('a message that can\'t be had says so, and the next press tries again', async () => {
  const findUrl = vi.fn(async () => 'good').mockRejectedValueOnce(new Error('offline'))
  const { toggle, seen } = player(findUrl)
  toggle()
  await vi.waitFor(() => expect(seen.state?.failed).toBe(true))
  toggle()
  await vi.waitFor(() => expect(seen.state).toMatchObject({ failed: false, playing: true }))
})
