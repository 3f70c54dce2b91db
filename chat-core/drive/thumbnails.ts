import { getThumbnail, type ThumbnailSize } from '../api/drive.ts'
import { isAbsentError } from '../api/driveErrors.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'

/** Whoever gets one calls `release` when it isn't shown any more. */
export type Thumbnail = { url: string; release: () => void }

export type ThumbnailCache = {
  /** Answers null for a document that has none, and when the signal has come. Rejects when the picture doesn't. */
  acquire(file: DriveFile, size: ThumbnailSize, signal: AbortSignal): Promise<Thumbnail | null>
}

/** How many that nobody shows are kept for the way back. */
const MOST_UNUSED = 200

type Entry = {
  readers: number
  /** Null when the server has none. */
  url: Promise<string | null>
  loaded: string | null
  cancel: AbortController
}

/**
 * Small pictures of documents. Each is fetched once, however many rows and tiles show it, and given up when the last of
 * them has gone.
 */
export function createThumbnailCache(chat: ChatStore): ThumbnailCache {
  /** Those used last stand last. */
  const entries = new Map<string, Entry>()
  const missing = new Set<string>()

  onAccountChange(chat, () => {
    for (const entry of entries.values()) drop(entry)
    entries.clear()
    missing.clear()
  })

  function begin(key: string, file: DriveFile, size: ThumbnailSize): Entry {
    const cancel = new AbortController()
    const load = async () => {
      const { client } = chat.getState()
      const { signal } = cancel
      const response = await getThumbnail(client, file.file_id, { size, versionId: file.current_version_id, signal })
      const picture = await response.blob()
      signal.throwIfAborted()
      return (entry.loaded = URL.createObjectURL(picture))
    }
    const url = load().catch((error: unknown) => {
      if (entries.get(key) === entry) entries.delete(key)
      if (!isAbsentError(error)) throw error
      missing.add(key)
      return null
    })
    const entry: Entry = { readers: 0, url, loaded: null, cancel }
    return entry
  }

  /** Lets go of what nobody waits for, and of the oldest pictures that nobody shows. */
  function tidy(): void {
    const unused = [...entries].filter(([, { readers }]) => readers === 0)
    const tooMany = entries.size - MOST_UNUSED
    for (const [index, [key, entry]] of unused.entries()) {
      if (entry.loaded && index >= tooMany) continue
      entries.delete(key)
      drop(entry)
    }
  }

  return {
    async acquire(file, size, signal) {
      const key = `${file.file_id}:${file.current_version_id}:${size}`
      if (signal.aborted || missing.has(key) || !mayHaveThumbnail(file)) return null
      const entry = entries.get(key) ?? begin(key, file, size)
      entries.delete(key)
      entries.set(key, entry)
      entry.readers += 1
      let isHeld = true
      const release = () => {
        if (!isHeld) return
        isHeld = false
        entry.readers -= 1
        tidy()
      }
      signal.addEventListener('abort', release)
      try {
        const url = await entry.url
        return url && !signal.aborted ? { url, release } : null
      } catch (error) {
        if (signal.aborted) return null
        throw error
      } finally {
        signal.removeEventListener('abort', release)
      }
    },
  }
}

function drop({ loaded, cancel }: Entry): void {
  if (loaded) URL.revokeObjectURL(loaded)
  else cancel.abort()
}

const pictures = /^image\/(jpeg|png|gif|webp|bmp|tiff)/i

/** The server may say it; else the type does. */
export const mayHaveThumbnail = ({ has_thumbnail: known, mime_type: type }: DriveFile) => known ?? pictures.test(type ?? '')
