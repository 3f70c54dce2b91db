/*
 * Runs the worklet's source from disk in a bare context that holds just the two globals it needs
 * from the audio thread. The tests then feed it blocks by hand, and `load` sorts what it posted
 * into sample buffers and levels.
 */
import { readFileSync } from 'node:fs'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'

type Processor = { process(inputs: Float32Array[][]): boolean }

/** The processor as the audio thread has it, and what it has posted. */
function load(chunkSamples?: number) {
  const posted: unknown[] = []
  let Input!: new (options: object) => Processor
  class AudioWorkletProcessor {
    port = { postMessage: (message: unknown) => posted.push(message) }
  }
  runInNewContext(readFileSync(`${import.meta.dirname}/../resources/public/nuvra-voice-worklet.js`, 'utf8'), {
    AudioWorkletProcessor,
    registerProcessor: (_: string, made: typeof Input) => (Input = made),
  })
  const processor = new Input({ processorOptions: { chunkSamples } })
  const chunks = () => posted.filter(one => !('level' in (one as object))) as ArrayBuffer[]
  // A level of 0 is kept, while a buffer has no level and becomes an empty list that flattens
  // away.
  return { processor, chunks, levels: () => posted.flatMap(one => (one as { level?: number }).level ?? []) }
}

// 63 blocks of 128 are 8064 samples, just enough for the longest piece. A sample takes two bytes.
test.each([[12_000, 8000], [320, 640], [undefined, 8000], [640, 640]])('%s samples asked for: pieces of %s', (asked, size) => {
  const { processor, chunks } = load(asked)
  for (let block = 0; block < 63; block += 1) processor.process([[new Float32Array(128).fill(1)]])
  expect(chunks()[0]?.byteLength).toBe(size * 2)
})

test('samples keep their value, and silence has no level', () => {
  const { processor, chunks, levels } = load(640)
  const block = Float32Array.from({ length: 128 }, (_, index) => [1, -1, 0.5, 0][index % 4]!)
  expect(processor.process([[]])).toBe(true)
  for (let at = 0; at < 6; at += 1) processor.process([[block]])
  for (let at = 0; at < 6; at += 1) processor.process([[new Float32Array(128)]])
  expect([...new Int16Array(chunks()[0]!).slice(0, 4)]).toEqual([32_767, -32_768, 16_384, 0])
  // The loud blocks have a mean square of 0.5625 and a root of 0.75; four times that is capped at
  // 1.
  expect(levels()).toEqual([1, 0])
})
