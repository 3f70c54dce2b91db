import type { PickedFile } from '../chat-core/api/types.ts'
import {
  longestRecordingS, playsOnIphone, preferredRecordingType, recordingBudget, recordingFileName, type RecordScreen,
} from '../chat-core/attachments/recording.ts'

const WEBM_WARNING = 'Denne maskinen tar opp i WebM. Klippet spilles ikke av på iPhone eller i QuickTime.'
const SLICE_MS = 1000

/** Records what the person chooses to show. It ends by itself before the clip is too long or too large to send. */
export const recordScreen: RecordScreen = onProgress => {
  let stream: MediaStream | null = null
  let recorder: MediaRecorder | null = null
  let wasStopped = false
  let wasCancelled = false

  const endCapture = () => stream?.getTracks().forEach(track => track.stop())

  async function record(): Promise<PickedFile | null> {
    stream = await chooseStream()
    if (!stream || wasStopped) return null
    const wanted = preferredRecordingType(type => MediaRecorder.isTypeSupported(type))
    const { width, height } = stream.getVideoTracks()[0]?.getSettings() ?? {}
    recorder = new MediaRecorder(stream, {
      ...(wanted && { mimeType: wanted }),
      videoBitsPerSecond: 1_200_000,
      audioBitsPerSecond: 64_000,
    })
    const startedAt = performance.now()
    const secondsSince = () => Math.round((performance.now() - startedAt) / 1000)
    const warning = playsOnIphone(recorder.mimeType || wanted || '') ? null : WEBM_WARNING
    const chunks: Blob[] = []
    let bytes = 0
    let hasFailed = false
    const stopped = new Promise<void>(resolve => {
      recorder!.onstop = () => resolve()
    })
    recorder.ondataavailable = ({ data }) => {
      if (data.size === 0) return
      chunks.push(data)
      bytes += data.size
      const seconds = secondsSince()
      onProgress({ seconds, bytes, warning })
      if (recordingBudget(bytes).full || seconds >= longestRecordingS) stop()
    }
    recorder.onerror = () => {
      hasFailed = true
      stop()
    }
    // The person can also end it in the system's own bar.
    for (const track of stream.getVideoTracks()) track.onended = stop
    onProgress({ seconds: 0, bytes: 0, warning })
    recorder.start(SLICE_MS)
    await stopped
    if (wasCancelled) return null
    if (chunks.length === 0 && hasFailed) throw new Error('recorder: nothing was recorded')
    if (chunks.length === 0) return null
    const type = recorder.mimeType || wanted || chunks[0]!.type || 'video/webm'
    const blob = new Blob(chunks, { type })
    const name = recordingFileName(type, new Date())
    return { blob, name, type, size: blob.size, width, height, kind: 'screen', durationS: Math.max(1, secondsSince()) }
  }

  function stop(): void {
    wasStopped = true
    if (recorder?.state === 'recording') recorder.stop()
    else endCapture()
  }

  return {
    clip: record().finally(endCapture),
    stop,
    cancel() {
      wasCancelled = true
      stop()
    },
  }
}

/** Null for whoever closes the picker. */
async function chooseStream(): Promise<MediaStream | null> {
  try {
    return await navigator.mediaDevices.getDisplayMedia({
      video: { width: { max: 1920 }, height: { max: 1080 }, frameRate: { max: 15 } },
      audio: true,
    })
  } catch (error) {
    if ((error as Error).name === 'NotAllowedError') return null
    throw error
  }
}
