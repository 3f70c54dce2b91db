import { useEffect, useState } from 'react'
import type { ThumbnailSize } from '../../../chat-core/api/drive.ts'
import type { DriveFile } from '../../../chat-core/api/driveRecords.ts'
import { mayHaveThumbnail } from '../../../chat-core/drive/thumbnails.ts'
import { FileTypeBadge } from '../../documents/FileTypeBadge.tsx'
import { useStores } from '../../stores.tsx'
import styles from './rows.module.css'

/** A small picture of what is in a document, or the badge of its kind. */
export function FileThumb({ file, size, radius = 6 }: { file: DriveFile; size: number; radius?: number }) {
  const url = useFileThumbnail(file, size > 200 ? 480 : 160)
  if (!url) return <FileTypeBadge file={file} size={size} />
  return (
    <img
      className={styles.thumb}
      src={url}
      alt=""
      // Dragged, it would count as a file to upload.
      draggable={false}
      style={{ width: size, height: size, borderRadius: radius }}
    />
  )
}

/** What flies past needs no picture: to make one shown costs the engine a good part of a frame. */
const restMs = 150

function useFileThumbnail(file: DriveFile, size: ThumbnailSize): string | null {
  const { driveThumbnails } = useStores()
  const { file_id: fileId, current_version_id: version } = file
  const key = mayHaveThumbnail(file) ? `${fileId}:${version}:${size}` : null
  const [shown, setShown] = useState<{ key: string; url: string } | null>(null)
  // A new mark or name on the record changes no picture.
  const [asked, setAsked] = useState({ key, file })
  if (asked.key !== key) setAsked({ key, file })
  useEffect(() => {
    if (!asked.key) return
    const gone = new AbortController()
    let release = () => {}
    const fetchPicture = async () => {
      const thumbnail = await driveThumbnails.acquire(asked.file, size, gone.signal).catch(() => null)
      if (!thumbnail) return
      if (gone.signal.aborted) return thumbnail.release()
      release = thumbnail.release
      setShown({ key: asked.key!, url: thumbnail.url })
    }
    const timer = setTimeout(() => void fetchPicture(), restMs)
    return () => {
      clearTimeout(timer)
      gone.abort()
      release()
    }
  }, [driveThumbnails, asked, size])
  return shown && shown.key === key ? shown.url : null
}
