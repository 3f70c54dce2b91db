import { completeUploadSession, getUploadSession, putUploadChunk, startUploadSession } from '../api/drive.ts'
import { FileChanged, isReadable, ZeltoHttpError, type ApiClient } from '../api/client.ts'
import type { DriveFile, UploadSession } from '../api/driveRecords.ts'
import type { UploadProgress } from '../api/transport.ts'

/** An upload that the server keeps. It outlives the attempt that began it. */
export type KeptUpload = { id: string; chunkSize: number; received: number }

/** Lets the desktop process read a picked file itself, which is faster; null where it can't. */
export type LendFile = (file: Blob) => Promise<LentFile | null>
export type LentFile = { token: string; takeBack: () => void }

export type ResumableUpload = {
  spaceId: string
  folderId: string | null
  name: string
  type: string
  bytes: Blob
  lendFile: LendFile
  /** Makes a repeated upload recognisable. */
  key: string
  /** What an earlier attempt has begun. */
  kept: KeptUpload | null
  /** Hears of every step, so that the next attempt can go on there. */
  keep: (upload: KeptUpload | null) => void
  onProgress: UploadProgress
  signal: AbortSignal
}

const STANDARD_CHUNK = 4 * 1_048_576
const SMALLEST_CHUNK = 256 * 1024
/** The desktop process holds a chunk in memory. */
const LARGEST_LENT_CHUNK = 16 * 1_048_576

/** Sends a large file in pieces and goes on where the last attempt ended. Answers null when the server can't do that. */
export async function uploadResumable(client: ApiClient, upload: ResumableUpload): Promise<DriveFile | null> {
  const { bytes, keep, lendFile, onProgress, signal } = upload
  const total = bytes.size
  let kept = (await findKept(client, upload)) ?? (await begin(client, upload))
  if (!kept) return null
  keep(kept)
  let start = Math.min(kept.received, total)
  onProgress(start, total)
  const lent = kept.chunkSize <= LARGEST_LENT_CHUNK ? await lendFile(bytes) : null
  try {
    while (start < total) {
      const chunk = bytes.slice(start, start + kept.chunkSize)
      const { received = 0 } = await putUploadChunk(client, kept.id, chunk, {
        start,
        total,
        lent: lent?.token,
        onProgress: sent => onProgress(Math.min(total, start + sent), total),
        signal,
      })
      start = received > start ? received : start + chunk.size
      kept = { ...kept, received: start }
      keep(kept)
      onProgress(Math.min(total, start), total)
    }
  } catch (error) {
    // The desktop process noticed, and the page only hears that the call failed.
    if (lent && !signal.aborted && !(await isReadable(bytes))) throw new FileChanged()
    throw error
  } finally {
    lent?.takeBack()
  }
  return completeUploadSession(client, kept.id, signal)
}

/** How far the server has come with what was begun; null when that is over. */
async function findKept(client: ApiClient, { kept, keep, signal }: ResumableUpload): Promise<KeptUpload | null> {
  if (!kept) return null
  const found = await unlessAbsent(getUploadSession(client, kept.id, signal))
  if (found?.status === 'open') {
    return { ...kept, chunkSize: found.chunk_size || kept.chunkSize, received: found.received ?? 0 }
  }
  keep(null)
  return null
}

async function begin(
  client: ApiClient,
  { spaceId, folderId, name, type, bytes, key, signal }: ResumableUpload,
): Promise<KeptUpload | null> {
  const about = { filename: name, mime_type: type || 'application/octet-stream', byte_size: bytes.size, folder_id: folderId }
  const begun: UploadSession | null = await unlessAbsent(startUploadSession(client, spaceId, about, { key, signal }))
  return begun && {
    id: begun.upload_id,
    chunkSize: Math.max(SMALLEST_CHUNK, begun.chunk_size || STANDARD_CHUNK),
    received: begun.received ?? 0,
  }
}

/** Null where the server doesn't know the call at all. */
const unlessAbsent = <Answer>(call: Promise<Answer>): Promise<Answer | null> =>
  call.catch((error: unknown) => {
    if (error instanceof ZeltoHttpError && [404, 405, 501].includes(error.status)) return null
    throw error
  })
