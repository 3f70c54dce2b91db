/*
 * Checks that a start which fails halfway gives the microphone back, with stubbed browser globals
 * in place of real devices.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createVoiceAudio } from './voiceAudio.ts'

afterEach(() => vi.unstubAllGlobals())

test('the microphone closes again when the machine has no sound at the wanted rate', async () => {
  const track = { stop: vi.fn() }
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => ({ getTracks: () => [track] }) } })
  // The microphone is already granted when this throws, so `start` has a track to stop.
  vi.stubGlobal('AudioContext', class {
    constructor() {
      throw new Error('not supported')
    }
  })
  const started = createVoiceAudio('worklet.js').start({ inputRate: 1, outputRate: 1, onChunk() {} })
  await expect(started).rejects.toThrow('not supported')
  expect(track.stop).toHaveBeenCalledOnce()
})
