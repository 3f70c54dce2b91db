import { useState } from 'react'
import type { Id } from '../../../chat-core/api/answers.ts'
import type { MailMessage } from '../../../chat-core/api/mail.ts'
import { formatFileSize } from '../../../chat-core/text/fileTypes.ts'
import { Icon } from '../../icons/index.ts'
import { Column, ErrorLine, Pressable, Row, Text } from '../../kit/index.ts'
import { useHost } from '../../host.tsx'
import { useStores } from '../../stores.tsx'
import styles from './thread.module.css'

export function MailAttachments({ message }: { message: MailMessage }) {
  const { mail } = useStores()
  const { openLink } = useHost()
  const [opening, setOpening] = useState<Id | null>(null)
  const [error, setError] = useState('')
  const attachments = message.attachments ?? []

  async function open(id: Id) {
    setError('')
    setOpening(id)
    try {
      const address = await mail.getState().attachmentAddress(message, id)
      if (!/^https?:/i.test(address)) throw new Error('Not the address of a file')
      await openLink(address)
    } catch {
      setError('Kunne ikke åpne vedlegget.')
    }
    setOpening(null)
  }
  return (
    <Column gap="sm">
      <Text as="h3" size="secondary" tone="muted">
        {attachments.length === 1 ? 'Ett vedlegg' : `${attachments.length} vedlegg`}
      </Text>
      <Row wrap gap="sm">
        {attachments.map(({ attachment_id: id, content_type, filename, size_bytes }) => (
          <Pressable
            key={id}
            className={styles.file}
            aria-label={`Åpne vedlegget ${filename}`}
            disabled={opening === id}
            onPress={() => void open(id)}
          >
            <Icon name={content_type?.startsWith('image/') ? 'image' : 'file'} size={20} />
            <span>
              <Text as="div" lines={1}>{filename}</Text>
              {size_bytes ? <Text size="meta" tone="muted">{formatFileSize(size_bytes)}</Text> : null}
            </span>
          </Pressable>
        ))}
      </Row>
      <ErrorLine text={error} />
    </Column>
  )
}
