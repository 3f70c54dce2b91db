import { useRef } from 'react'
import { classes, Spinner } from '../../kit/index.ts'
import type { AttachmentProps } from './AttachmentList.tsx'
import styles from './AttachmentList.module.css'
import { FileAttachment } from './FileAttachment.tsx'
import { mediaBox } from './mediaBox.ts'
import { useAttachmentUrl } from './useAttachmentUrl.ts'

export function VideoAttachment(props: AttachmentProps) {
  const { place, attachment } = props
  const { url, failed, reload } = useAttachmentUrl(place)
  /** Where the film stood when its address ran out. */
  const stoppedAt = useRef({ time: 0, wasPlaying: false })
  return (
    <>
      <div className={classes(styles.media, styles.film)} style={mediaBox(attachment, 16 / 9)}>
        {failed && 'Kunne ikke hente videoen'}
        {!failed && !url && <Spinner />}
        {url && (
          <video
            src={url}
            aria-label={attachment.name || 'Video'}
            controls
            playsInline
            preload="metadata"
            onLoadedMetadata={({ currentTarget: film }) => {
              const { time, wasPlaying } = stoppedAt.current
              if (time) film.currentTime = time
              // The person pressed play before; a refusal leaves the button for them.
              if (wasPlaying) void film.play().catch(() => undefined)
            }}
            onError={({ currentTarget: film }) => {
              stoppedAt.current = { time: film.currentTime, wasPlaying: !film.paused }
              reload()
            }}
          />
        )}
      </div>
      {/* Not every film can be played here; another program may know it. */}
      {failed && <FileAttachment {...props} />}
    </>
  )
}
