import type { StoreApi } from 'zustand/vanilla'
import type { ApiClient } from '../../api/client.ts'
import type { VoiceDraft, VoiceUplink } from '../../api/voice.ts'
import type { AssistantContext } from '../context.ts'
import type { TranscriptLine } from '../state.ts'

export type VoicePhase = 'idle' | 'connecting' | 'listening' | 'speaking' | 'thinking' | 'error'

/** The microphone and the speaker of this machine. Sound travels as base64 text of 16-bit samples. */
export type VoiceAudioEngine = {
  /** Comes to an end once the microphone runs, or another start or stop has come in between. */
  start(options: {
    inputRate: number
    outputRate: number
    chunkMs?: number
    onChunk: (pcm: string) => void
    /** From 0 to 1. */
    onLevel?: (level: number) => void
  }): Promise<void>
  /** Frees the microphone, at once. */
  stop(): void
  play(pcm: string): void
  /** Drops what is playing and what waits. */
  flush(): void
}

export type VoiceState = {
  /** Whether this machine has an audio engine. */
  supported: boolean
  /** The panel is shown; `minimized`: as its launcher alone. */
  open: boolean
  minimized: boolean
  phase: VoicePhase
  status: string
  /** How loud the microphone is, from 0 to 1. Changes twenty times a second. */
  level: number
  /** What was said in this call. */
  lines: readonly TranscriptLine[]
  draft: VoiceDraft | null
  sending: boolean
  /** The draft that went out last. */
  sent: { recipient: string; body: string } | null
  error: string | null
  /** Nuvra is opening a page or a chat by herself just now. */
  leading: boolean

  minimize(): void
  setAudio(audio: VoiceAudioEngine | null): void
  openPanel(): void
  closePanel(): void
  start(): Promise<void>
  /** Answers false when no call takes written words now. */
  sendText(text: string): boolean
  /** The person is on another page. */
  contextChanged(context: AssistantContext): void
  /** Ends the call; with a text, that is shown as the reason. */
  stop(text?: string): void
  /** Sends the draft. */
  confirm(): Promise<void>
  discard(): void
  /**
   * Another account, company or conversation: nothing of the call goes there. `keepsDraft`: a message that waits for its
   * yes stays.
   */
  reset(options?: { keepsDraft?: boolean }): void
}

export type VoiceStore = StoreApi<VoiceState>

/** A call from the press on. Whatever comes late asks first whether its call is still the running one. */
export type Call = {
  client: ApiClient
  company: string
  /** The conversation that keeps what is said. */
  conversation: string
  /** Empty until the server has named it. */
  id: string
  liveControls: boolean
  navigationTools: boolean
  uplink: VoiceUplink | null
  live: AbortController
  timer: unknown
  /** Requests to open a page that were followed. */
  navigated: Set<string>
  /** Pages reach the server in the order in which they were visited. */
  contexts: Promise<void>
  /** The next piece of the same speaker goes on in the last line. */
  isLineOpen: boolean
  /** The person's last line that something was done for. */
  followedLine: string
  /** Written words that haven't come back as a line yet. */
  unheard: string
  /** What had been said when the draft was shown: nobody could mean it with that. */
  beforeDraft: ReadonlySet<string>
}

export const isCalling = ({ phase }: Pick<VoiceState, 'phase'>) => phase !== 'idle' && phase !== 'error'
