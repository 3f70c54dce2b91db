/* Runs on the audio thread: turns the microphone into pieces of 16-bit samples, and says how loud it is. */
const CHUNK = 8000
const SHORTEST_CHUNK = 640
/** In blocks of 128 samples. */
const LEVEL_EVERY = 6

class NuvraVoiceInput extends AudioWorkletProcessor {
  constructor(options) {
    super()
    const wanted = options?.processorOptions?.chunkSamples || CHUNK
    this.size = Math.min(Math.max(wanted, SHORTEST_CHUNK), CHUNK)
    this.chunk = new Int16Array(this.size)
    this.written = 0
    this.blocks = 0
    this.sum = 0
    this.count = 0
  }

  process([input]) {
    const samples = input?.[0]
    // An input with no channel adds nothing, but true keeps the processor alive for when sound
    // comes.
    if (!samples) return true
    for (const value of samples) {
      this.sum += value * value
      // A full 1 would become 32,768, one more than 16 bits hold, so it is cut to 32,767.
      this.chunk[this.written++] = Math.min(Math.max(Math.round(value * 32768), -32768), 32767)
      if (this.written === this.size) this.send()
    }
    this.count += samples.length
    if (++this.blocks === LEVEL_EVERY) this.tellLevel()
    return true
  }

  send() {
    const { buffer } = this.chunk
    // The buffer is handed over, not copied, and can't be written here afterwards; hence the new
    // array.
    this.port.postMessage(buffer, [buffer])
    this.chunk = new Int16Array(this.size)
    this.written = 0
  }

  tellLevel() {
    // The root mean square of six blocks, 768 samples. Times four, a loudness of 0.25 already
    // gives the full level.
    const loudness = this.count ? Math.sqrt(this.sum / this.count) : 0
    this.port.postMessage({ level: Math.min(1, 4 * loudness) })
    this.blocks = this.sum = this.count = 0
  }
}

registerProcessor('nuvra-voice-input', NuvraVoiceInput)
