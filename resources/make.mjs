/** `node resources/make.mjs`: draws the pictures of this folder from their drawings, and makes the sounds. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'

const here = import.meta.dirname
/**
 * Drawing, picture and side in pixels.
 */
const PICTURES = [
  ['icon.svg', 'icon.png', 512],
  ['badge.svg', 'badge.png', 32],
  ['menuBar.svg', 'menuBarTemplate.png', 18],
  ['menuBar.svg', 'menuBarTemplate@2x.png', 36],
]

const browser = await chromium.launch({ executablePath: process.env.ZELTO_ENGINE ?? '/usr/bin/chromium' })
for (const [drawing, file, size] of PICTURES) {
  const page = await browser.newPage({ viewport: { width: size, height: size } })
  const picture = readFileSync(join(here, drawing), 'utf8')
  // The drawing fills the width of the viewport, so the viewport decides how many pixels the
  // picture gets.
  await page.setContent(`<style>body { margin: 0 } svg { display: block; width: 100vw }</style>${picture}`)
  // Without `omitBackground` the page's white would fill the transparent parts.
  await page.screenshot({ path: join(here, file), omitBackground: true })
  await page.close()
}
await browser.close()

/** Each tone: when it begins (seconds), its pitch (Hz), and how fast it fades. */
const SOUNDS = {
  chime: [[0, 880, 7], [0.11, 1318.5, 6]],
  pulse: [[0, 440, 22], [0.13, 440, 22]],
}
const RATE = 22_050
for (const [name, tones] of Object.entries(SOUNDS)) {
  const samples = Int16Array.from({ length: RATE * 0.7 }, (_, at) => {
    const time = at / RATE
    const sum = tones.reduce((total, [start, pitch, fade]) => {
      const since = time - start
      if (since < 0) return total
      // A tone swells over its first 5 ms, since a sudden start would click, and then decays: with
      // a fade of 7 it is down to about 37% after a seventh of a second.
      return total + Math.min(1, since * 200) * Math.exp(-since * fade) * Math.sin(2 * Math.PI * pitch * since)
    }, 0)
    // Two tones at full strength reach 18,000 at most, within 16 bits. The last 50 ms sink to
    // zero, so the end doesn't click either.
    return sum * 9000 * Math.min(1, (0.7 - time) * 20)
  })
  writeFileSync(join(here, 'public/sounds', `${name}.wav`), Buffer.concat([waveHeader(samples.byteLength), Buffer.from(samples.buffer)]))
}

/** One channel of 16 bits. */
function waveHeader(length) {
  const header = Buffer.alloc(44)
  header.write('RIFF', 0)
  // RIFF counts what follows its first 8 bytes: the other 36 of the header and the samples.
  header.writeUInt32LE(36 + length, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(RATE, 24)
  // Bytes per second: two for each sample, so 44,100.
  header.writeUInt32LE(RATE * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(length, 40)
  return header
}
