import { useState } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { trayAttachments, type AttachmentItem } from '../../chat-core/attachments/items.ts'
import { formatFileSize } from '../../chat-core/text/fileTypes.ts'
import { Icon } from '../icons/index.ts'
import { classes, IconButton, Row, Text } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { percentOf, stagedText, uploadStatusLabel } from './uploadTexts.ts'
import styles from './UploadTray.module.css'

/** The files that will go with the next message, and those that can't. Stands above the field of the composer. */
export function UploadTray({ conversation }: { conversation: ConversationRef }) {
  const { attachments } = useStores()
  const items = useStore(attachments, useShallow(state => trayAttachments(state.items, conversation)))
  const staged = items.filter(item => item.status === 'staged')
  const others = items.filter(item => item.status !== 'staged')
  return (
    <div className={styles.tray} aria-live="polite">
      {staged.length > 0 && (
        <Row wrap gap={6}>
          {staged.map(item => <StagedUpload key={item.id} item={item} />)}
        </Row>
      )}
      {others.map(item => <UploadRow key={item.id} item={item} />)}
    </div>
  )
}

function StagedUpload({ item }: { item: AttachmentItem }) {
  const { cancelAttachment } = useStores().attachments.getState()
  return (
    <div className={styles.chip} role="group" aria-label={`${nameAndSize(item)}: klar til sending`}>
      <UploadThumb item={item} size={40} />
      <div className={styles.words}>
        <Text as="div" lines={1} size="meta" weight="500">{item.name}</Text>
        <div className={styles.about}>{stagedText(item)}</div>
      </div>
      <IconButton icon="close" size={28} label={`Fjern ${item.name}`} onPress={() => cancelAttachment(item.id)} />
    </div>
  )
}

function UploadRow({ item }: { item: AttachmentItem }) {
  const { cancelAttachment, discardAttachment } = useStores().attachments.getState()
  const { id, name, status } = item
  const failed = status === 'failed'
  const isOver = failed || status === 'done' || status === 'cancelled'
  const size = failed ? '' : formatFileSize(item.size)
  const percent = failed ? 100 : percentOf(item)
  return (
    <Row gap="sm" role="group" aria-label={`${nameAndSize(item)}: ${uploadStatusLabel(item)}`}>
      <UploadThumb item={item} size={28} />
      <div className={styles.words}>
        <div className={styles.line}>
          <Text lines={1} size="meta">{name}</Text>
          <span className={classes(styles.about, failed && styles.failed)}>
            {size && `${size} · `}{uploadStatusLabel(item)}
          </span>
        </div>
        <div
          className={classes(styles.bar, failed && styles.failed, status === 'done' && styles.done)}
          role="progressbar"
          aria-label={`${percent} prosent`}
          aria-valuenow={percent}
        >
          <div style={{ width: `${percent}%` }} />
        </div>
      </div>
      <IconButton
        icon="close"
        size={28}
        label={`${isOver ? 'Fjern' : 'Avbryt opplasting av'} ${name}`}
        onPress={() => (isOver ? discardAttachment : cancelAttachment)(id)}
      />
    </Row>
  )
}

function UploadThumb({ item, size }: { item: AttachmentItem; size: number }) {
  const { previewUri, type } = item
  // Phones have pictures that the engine can't draw.
  const [isBroken, setIsBroken] = useState(false)
  return (
    <span className={styles.thumb} style={{ width: size, height: size }}>
      {previewUri && !isBroken
        ? <img src={previewUri} alt="" draggable={false} onError={() => setIsBroken(true)} />
        : <Icon name={type.startsWith('video/') ? 'video' : type.startsWith('audio/') ? 'mic' : 'file'} size={18} />}
    </span>
  )
}

const nameAndSize = ({ name, size }: AttachmentItem) => [name, formatFileSize(size)].filter(Boolean).join(', ')
