import type { Message, MessageAttachment } from '../../../chat-core/api/types.ts'
import { isDriveAttachment, isImageAttachment } from '../../../chat-core/attachments/links.ts'
import styles from './AttachmentList.module.css'
import { DriveFileAttachment } from '../../documents/DriveFileAttachment.tsx'
import { FileAttachment } from './FileAttachment.tsx'
import { ImageAttachment } from './ImageAttachment.tsx'
import type { AttachmentPlace } from './useAttachmentUrl.ts'
import { VideoAttachment } from './VideoAttachment.tsx'
import { VoiceMessage } from './VoiceMessage.tsx'

export type AttachmentProps = { place: AttachmentPlace; attachment: MessageAttachment; mine: boolean }

/** The files that came with a message, each in the way that fits it. */
export function AttachmentList({ message, mine }: { message: Message; mine: boolean }) {
  const { conversation_id: conversationId, message_seq: messageSeq, attachments = [] } = message
  if (attachments.length === 0) return null
  return (
    <div className={styles.list}>
      {attachments.map(attachment => {
        const View = viewOf(attachment)
        const place = { conversationId, messageSeq, index: attachment.index }
        return <View key={attachment.index} place={place} attachment={attachment} mine={mine} />
      })}
    </div>
  )
}

function viewOf(attachment: MessageAttachment) {
  const type = attachment.content_type ?? ''
  if (isDriveAttachment(attachment)) return SharedDocument
  if (isImageAttachment(attachment)) return ImageAttachment
  if (type.startsWith('video/')) return VideoAttachment
  if (attachment.kind === 'voice' || type.startsWith('audio/')) return VoiceMessage
  return FileAttachment
}

function SharedDocument({ attachment, mine }: AttachmentProps) {
  return <DriveFileAttachment fileId={attachment.drive_file_id} mine={mine} />
}
