/** What a recording of the screen may be: a file that can still be sent. */
import type { PickedFile } from '../api/types.ts'

export type RecordingProgress = {
  seconds: number
  bytes: number
  /** What the person should know of the clip while it is made. */
  warning: string | null
}

/** A recording that has begun, or for which the person still chooses what to show. */
export type ScreenRecording = {
  /** Null when there is nothing to send. Rejects when the machine could not record. */
  clip: Promise<PickedFile | null>
  /** Ends it and keeps the clip. */
  stop(): void
  cancel(): void
}
export type RecordScreen = (onProgress: (progress: RecordingProgress) => void) => ScreenRecording

/** Below the largest file by what the recorder may write after it was told to stop. */
export const recordingBudgetBytes = 24 * 1024 * 1024
export const longestRecordingS = 300

/** Best first: phones play MP4 alone. */
const TYPES = [
  'video/mp4;codecs="avc1.640028,mp4a.40.2"',
  'video/mp4;codecs="avc1.42E028,mp4a.40.2"',
  'video/mp4',
  'video/webm;codecs=vp9,opus',
  'video/webm',
]

export function preferredRecordingType(isSupported: (type: string) => boolean): string | null {
  try {
    return TYPES.find(isSupported) ?? null
  } catch {
    return null
  }
}

export const playsOnIphone = (type: string) => type.startsWith('video/mp4')

export function recordingFileName(type: string, at: Date): string {
  const [month, day, hour, minute] = [at.getMonth() + 1, at.getDate(), at.getHours(), at.getMinutes()]
    .map(value => String(value).padStart(2, '0'))
  return `skjermopptak-${at.getFullYear()}-${month}-${day}-${hour}${minute}.${type.includes('webm') ? 'webm' : 'mp4'}`
}

export function recordingBudget(bytes: number, total = recordingBudgetBytes) {
  const used = Math.max(0, bytes)
  return { used, total, spent: Math.min(1, used / total), full: used >= total }
}

/** The seconds that are left if it goes on as so far; null before anybody can tell. */
export function recordingTimeLeft(bytes: number, seconds: number, total = recordingBudgetBytes): number | null {
  if (seconds < 3 || bytes <= 0) return null
  const byBytes = Math.floor((total - bytes) / (bytes / seconds))
  return Math.max(0, Math.min(byBytes, Math.floor(longestRecordingS - seconds)))
}
