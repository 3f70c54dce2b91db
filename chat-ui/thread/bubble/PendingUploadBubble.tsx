/*
 * Draws a sent file from its item in the attachments store, as an image over its local preview or
 * as a line with name and status. The parent hands over only the id, and the bubble subscribes to
 * the item itself. UploadControl sits on both forms and steers the sending. Once the status is
 * 'failed', the clock goes away and a line below offers another try or removal.
 */
import { memo, useState } from 'react'
import { useStore } from 'zustand'
import type { AttachmentItem } from '../../../chat-core/attachments/items.ts'
import { formatClock } from '../../../chat-core/text/dates.ts'
import { Icon } from '../../icons/index.ts'
import { classes, Text } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import { pendingUploadLabel, pendingUploadStatus, uploadFailure } from '../../uploads/uploadTexts.ts'
import { mediaBox } from '../attachments/mediaBox.ts'
import { NotSent } from './NotSent.tsx'
import styles from './PendingUploadBubble.module.css'
import { bubbleClasses, rowClasses } from './shape.ts'
import { UploadControl } from './UploadControl.tsx'

/**
 * All three are plain values, so memo can skip the bubble when the list around it is drawn again
 * with the same ones.
 */
type PendingUploadBubbleProps = { id: string; leading: boolean; trailing: boolean }

/** A file that the person has sent and the server doesn't have yet. Only this is drawn anew as it moves on. */
export const PendingUploadBubble = memo(function PendingUploadBubble({ id, ...run }: PendingUploadBubbleProps) {
  const { attachments } = useStores()
  // Gives undefined once the item has left the store, and the bubble then draws nothing.
  const item = useStore(attachments, state => state.items.find(one => one.id === id))
  if (!item) return null
  const failed = item.status === 'failed'
  return (
    <div className={rowClasses({ mine: true, ...run })}>
      <div className={styles.column}>
        <div
          className={classes(bubbleClasses({ mine: true, ...run }), failed && styles.failed)}
          role="group"
          aria-label={pendingUploadLabel(item)}
        >
          {item.previewUri && item.type.startsWith('image/')
            ? <PendingImage item={item} uri={item.previewUri} />
            : <PendingFile item={item} />}
          {item.caption && <div className={styles.caption}>{item.caption}</div>}
          <div className={styles.meta}>
            {formatClock(item.sentAt)}
            {!failed && <Icon name="clock" size={13} />}
          </div>
        </div>
        {failed && <Failure item={item} />}
      </div>
    </div>
  )
})

function PendingImage({ item, uri }: { item: AttachmentItem; uri: string }) {
  // Stands in when the item has no width. If such a picture loads as 800 × 600, onLoad puts those
  // numbers here and the box is laid out again; for an item with a width they are ignored.
  const [size, setSize] = useState({ width: item.width, height: item.height })
  const [isBroken, setIsBroken] = useState(false)
  // A preview the browser can't draw falls back to the line for files, which needs no picture. The
  // failure is remembered for as long as this component stays mounted.
  if (isBroken) return <PendingFile item={item} />
  return (
    <div className={styles.image} style={mediaBox(item.width ? item : size)}>
      <img
        src={uri}
        alt=""
        draggable={false}
        onError={() => setIsBroken(true)}
        onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => setSize({ width, height })}
      />
      <span className={styles.veil} />
      <UploadControl item={item} size={48} />
      <Text lines={1} className={styles.pill}>{pendingUploadStatus(item)}</Text>
    </div>
  )
}

/**
 * The name shown is "Talemelding" for a voice message whatever the file is called, and "Fil" for
 * another file without a name.
 */
function PendingFile({ item }: { item: AttachmentItem }) {
  const { kind, name, durationS, status } = item
  const failed = status === 'failed'
  // A voice message of 12.4 seconds adds " · 12 s" to the status. A missing or zero duration adds
  // nothing, and neither does a failed one, whose line is left to the failure.
  const length = kind === 'voice' && durationS && !failed ? ` · ${Math.round(durationS)} s` : ''
  return (
    <div className={styles.file}>
      <UploadControl item={item} size={36} />
      <div>
        <Text as="div" lines={1} weight="600" className={styles.name}>
          {kind === 'voice' ? 'Talemelding' : name || 'Fil'}
        </Text>
        <Text as="div" lines={1} size="meta" tone={failed ? 'danger' : 'muted'}>
          {pendingUploadStatus(item)}{length}
        </Text>
      </div>
    </div>
  )
}

/**
 * `onRetry` is passed only while the store still holds the attachment as active. Without it
 * NotSent shows the reason in place of the retry button, and removal is offered either way.
 */
function Failure({ item }: { item: AttachmentItem }) {
  const { discardAttachment, isAttachmentActive, retryAttachment } = useStores().attachments.getState()
  return (
    <NotSent
      name={item.name}
      onRetry={isAttachmentActive(item.id) ? () => retryAttachment(item.id) : undefined}
      reason={uploadFailure(item)}
      onRemove={() => discardAttachment(item.id)}
    />
  )
}
