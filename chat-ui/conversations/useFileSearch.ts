import { useEffect, useState } from 'react'
import type { DriveFile } from '../../chat-core/api/driveRecords.ts'
import { findDriveFiles } from '../../chat-core/drive/opening.ts'
import { SHORTEST_QUERY } from '../../chat-core/search/messageSearch.ts'
import { useDrive, useStores } from '../stores.tsx'

const typingPauseMs = 200

/** Finds documents while somebody types. Until an answer comes, the hits of the one before stay. */
export function useFileSearch(text: string): { files: readonly DriveFile[]; searching: boolean } {
  const { chat } = useStores()
  const isOffered = useDrive(state => state.supported !== false)
  const isSearch = isOffered && text.length >= SHORTEST_QUERY
  const [found, setFound] = useState<{ text: string; files: readonly DriveFile[] }>({ text: '', files: [] })
  useEffect(() => {
    if (!isSearch) return
    const controller = new AbortController()
    const { signal } = controller
    const pause = setTimeout(async () => {
      // Nobody is told of a failure: the search for messages above it says enough.
      const files = await findDriveFiles(chat, text, signal).catch(() => [])
      if (!signal.aborted) setFound({ text, files })
    }, typingPauseMs)
    return () => {
      clearTimeout(pause)
      controller.abort()
    }
  }, [chat, text, isSearch])
  return isSearch ? { files: found.files, searching: found.text !== text } : { files: [], searching: false }
}
