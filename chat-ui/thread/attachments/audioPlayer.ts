import { useEffect, useRef, useState } from 'react'

export type AudioState = {
  playing: boolean
  /** In seconds, like `duration`, which is 0 until the file has told it. */
  position: number
  duration: number
  failed: boolean
}

export type AudioPlayer = {
  /** Fetches the beginning of the file, for one whose duration nobody told. */
  load(): void
  toggle(): void
  /** From 0 to 1. */
  seek(part: number): void
  close(): void
}

export type AudioWorld = {
  /** Answers an address that works now. Told which one just failed, it finds another. */
  findUrl(broken?: string): Promise<string>
  onChange(state: AudioState): void
  createAudio?: () => HTMLAudioElement
}

/** Of the whole page: starting one message pauses the other. */
let playing: HTMLAudioElement | null = null

/** Plays one voice message. Nothing is fetched before the first press, and an address that ran out is renewed. */
export function createAudioPlayer({ findUrl, onChange, createAudio = () => new Audio() }: AudioWorld): AudioPlayer {
  const audio = createAudio()
  /** What the person last asked for, which may be waiting for the file. */
  let wantsPlay = false
  let wantedPart: number | null = null
  let loading: Promise<void> | null = null
  let isRenewed = false
  let failed = false
  let isClosed = false

  const tell = () =>
    onChange({
      playing: !audio.paused && !audio.ended,
      position: audio.currentTime,
      duration: Number.isFinite(audio.duration) ? audio.duration : 0,
      failed,
    })

  async function load(broken?: string): Promise<void> {
    try {
      const url = await findUrl(broken)
      if (isClosed) return
      audio.src = url
      failed = false
    } catch {
      fail()
    }
    if (!isClosed) tell()
  }
  const ensureLoaded = () => (loading ??= load())
  const fail = () => {
    failed = true
    wantsPlay = false
    // It may work at the next press.
    loading = null
  }

  function play(): void {
    if (playing !== audio) playing?.pause()
    playing = audio
    if (audio.ended) audio.currentTime = 0
    // Pausing before the file has come refuses the start; so does a broken file, which tells by its error.
    void audio.play().catch(() => undefined)
  }

  function jump(): void {
    if (wantedPart === null || !Number.isFinite(audio.duration)) return
    audio.currentTime = Math.max(0, Math.min(wantedPart, 1)) * audio.duration
    wantedPart = null
  }

  const onError = () => {
    if (isClosed || !audio.src) return
    if (isRenewed) {
      fail()
      return tell()
    }
    isRenewed = true
    const position = audio.currentTime
    void load(audio.src).then(() => {
      if (isClosed || failed) return
      audio.currentTime = position
      if (wantsPlay) play()
    })
  }
  const onReady = () => {
    jump()
    tell()
  }
  const listeners: Record<string, () => void> = {
    loadedmetadata: onReady,
    durationchange: onReady,
    playing: () => {
      isRenewed = false
      tell()
    },
    // Also at the end, and when another message starts.
    pause: () => {
      wantsPlay = false
      tell()
    },
    ended: tell,
    timeupdate: tell,
    error: onError,
  }
  for (const [type, listener] of Object.entries(listeners)) audio.addEventListener(type, listener)

  return {
    load: () => void ensureLoaded(),
    toggle() {
      wantsPlay = !wantsPlay
      if (!wantsPlay) return audio.pause()
      void ensureLoaded().then(() => {
        if (wantsPlay && !failed && !isClosed) play()
      })
    },
    seek(part) {
      wantedPart = part
      void ensureLoaded().then(jump)
    },
    close() {
      isClosed = true
      audio.pause()
      for (const [type, listener] of Object.entries(listeners)) audio.removeEventListener(type, listener)
      audio.removeAttribute('src')
      if (playing === audio) playing = null
    },
  }
}

const silent: AudioState = { playing: false, position: 0, duration: 0, failed: false }

/** `findUrl` must stay the same function while the message does. `loads`: fetch the duration at once. */
export function useAudioPlayer(
  findUrl: AudioWorld['findUrl'],
  loads: boolean,
): AudioState & Pick<AudioPlayer, 'toggle' | 'seek'> {
  const [state, setState] = useState(silent)
  const player = useRef<AudioPlayer>(null)
  useEffect(() => {
    const created = createAudioPlayer({ findUrl, onChange: setState })
    player.current = created
    if (loads) created.load()
    return () => created.close()
  }, [findUrl, loads])
  return { ...state, toggle: () => player.current?.toggle(), seek: part => player.current?.seek(part) }
}
