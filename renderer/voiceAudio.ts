import type { VoiceAudioEngine, VoiceStore } from '../chat-core/assistant/voice/state.ts'
import { base64Encode } from '../chat-core/secure/encoding.ts'

/** What runs between a start and the next stop. */
type Running = {
  microphone: MediaStream | null
  input: AudioContext | null
  output: AudioContext | null
  nodes: AudioNode[]
  port: MessagePort | null
}

/** Time for the first piece of speech to be there before it is due. */
const AHEAD_S = 0.04

/** Lets people talk with Nuvra for as long as the window is there. */
export function giveVoice(voice: VoiceStore): () => void {
  voice.getState().setAudio(createVoiceAudio())
  // The server hears of it, and the words so far are saved.
  const end = () => voice.getState().stop()
  window.addEventListener('beforeunload', end)
  return () => {
    window.removeEventListener('beforeunload', end)
    voice.getState().reset()
    voice.getState().setAudio(null)
  }
}

/** The microphone and the speaker for calls with Nuvra. The microphone is open between `start` and `stop` alone. */
export function createVoiceAudio(worklet = new URL('nuvra-voice-worklet.js', document.baseURI).href): VoiceAudioEngine {
  let running: Running | null = null
  let outputRate = 24_000
  const playing = new Set<AudioBufferSourceNode>()
  /** When the speech that waits comes to its end, by the output's clock. */
  let endsAt = 0

  function flush() {
    for (const source of playing) {
      source.onended = null
      source.stop()
      source.disconnect()
    }
    playing.clear()
    endsAt = 0
  }

  function stop() {
    const ended = running
    running = null
    flush()
    if (!ended) return
    ended.port?.close()
    for (const node of ended.nodes) node.disconnect()
    for (const track of ended.microphone?.getTracks() ?? []) track.stop()
    // One that has never run may refuse.
    for (const context of [ended.input, ended.output]) context?.close().catch(() => undefined)
  }

  return {
    async start({ inputRate, outputRate: rate, chunkMs = 500, onChunk, onLevel }) {
      stop()
      const mine: Running = { microphone: null, input: null, output: null, nodes: [], port: null }
      running = mine
      outputRate = rate
      const isOver = () => running !== mine
      try {
        const microphone = await navigator.mediaDevices.getUserMedia({
          audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true },
        })
        if (isOver()) {
          for (const track of microphone.getTracks()) track.stop()
          return
        }
        // Each at once: the next one may fail, and then this one has to end.
        mine.microphone = microphone
        const input = (mine.input = new AudioContext({ sampleRate: inputRate }))
        const output = (mine.output = new AudioContext({ sampleRate: outputRate }))
        await Promise.all([input.resume(), output.resume()])
        if (isOver()) return
        await input.audioWorklet.addModule(worklet)
        if (isOver()) return

        const source = input.createMediaStreamSource(microphone)
        const chunkSamples = Math.round((inputRate * chunkMs) / 1000)
        const node = new AudioWorkletNode(input, 'nuvra-voice-input', { processorOptions: { chunkSamples } })
        // Only what leads to the output runs, and nobody should hear themselves.
        const silence = input.createGain()
        silence.gain.value = 0
        source.connect(node).connect(silence).connect(input.destination)
        mine.nodes.push(source, node, silence)
        mine.port = node.port
        node.port.onmessage = ({ data }: MessageEvent<ArrayBuffer | { level?: unknown }>) => {
          if (isOver()) return
          if (data instanceof ArrayBuffer) onChunk(base64Encode(new Uint8Array(data)))
          else if (typeof data.level === 'number') onLevel?.(data.level)
        }
      } catch (error) {
        // Whoever has stopped it needn't hear of what that broke.
        if (isOver()) return
        stop()
        throw error
      }
    },

    stop,
    flush,

    play(pcm) {
      const output = running?.output
      const samples = samplesOf(pcm)
      if (!output || samples.length === 0) return
      const buffer = output.createBuffer(1, samples.length, outputRate)
      buffer.copyToChannel(samples, 0)
      const source = output.createBufferSource()
      source.buffer = buffer
      source.connect(output.destination)
      source.onended = () => playing.delete(source)
      playing.add(source)
      const at = Math.max(output.currentTime + AHEAD_S, endsAt)
      source.start(at)
      endsAt = at + buffer.duration
    },
  }
}

/** A text that can't be read is silence, and half a sample at the end is left out. */
function samplesOf(pcm: string): Float32Array<ArrayBuffer> {
  let bytes = ''
  try {
    bytes = atob(pcm)
  } catch {
    return new Float32Array(0)
  }
  return Float32Array.from({ length: bytes.length >> 1 }, (_, index) => {
    const value = bytes.charCodeAt(index * 2) | (bytes.charCodeAt(index * 2 + 1) << 8)
    return (value >= 32_768 ? value - 65_536 : value) / 32_768
  })
}
