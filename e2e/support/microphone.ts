import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findEngine } from '../../runtime/engine/chromium.ts'

const RATE = 48_000

/**
 * The environment of an app whose microphone hears `seconds`, again and again: first of silence, then of a voice, and so
 * on. The files for it go into the folder.
 */
export function microphoneThatHears(folder: string, seconds: readonly number[]): NodeJS.ProcessEnv {
  const sound = join(folder, 'microphone.wav')
  const engine = join(folder, 'engine.sh')
  writeFileSync(sound, wavOf(seconds.flatMap((length, part) => samplesOf(length, part % 2 === 1))))
  const flags = `--use-fake-device-for-media-stream --use-file-for-fake-audio-capture='${sound}'`
  writeFileSync(engine, `#!/bin/sh\nexec '${findEngine(process.env)}' ${flags} "$@"\n`, { mode: 0o755 })
  return { ZELTO_ENGINE: engine }
}

/** A voice swells and falls; the engine takes an even tone for noise. */
const samplesOf = (seconds: number, isVoice: boolean) =>
  Array.from({ length: Math.round(seconds * RATE) }, (_, index) => {
    const wave = (hertz: number) => Math.sin((2 * Math.PI * hertz * index) / RATE)
    return isVoice ? Math.round(12_000 * wave(180) * (0.6 + 0.4 * wave(5)) + 3000 * wave(710)) : 0
  })

function wavOf(samples: readonly number[]): Buffer {
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.writeUInt32LE(36 + samples.length * 2, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(RATE, 24)
  header.writeUInt32LE(RATE * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.length * 2, 40)
  return Buffer.concat([header, Buffer.from(Int16Array.from(samples).buffer)])
}
