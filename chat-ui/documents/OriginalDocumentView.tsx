import { useCallback } from 'react'
import type { InboxDocument } from '../../chat-core/api/documentInbox.ts'
import { loadInboxDocument } from '../../chat-core/documents/originals.ts'
import { classes, Text } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import styles from './documents.module.css'
import { DocumentView } from './DocumentView.tsx'

/** The paper that came to a company, under its name. It fills the place that it gets. */
export function OriginalDocumentView({ company, document, className }: {
  company: string
  document: Pick<InboxDocument, 'document_id' | 'title' | 'filename' | 'mime_type'>
  className?: string
}) {
  const { chat } = useStores()
  const { document_id: id, title, filename, mime_type: type } = document
  const load = useCallback((signal: AbortSignal) => loadInboxDocument(chat, company, id, { signal }), [chat, company, id])
  const about = [filename, type].filter(Boolean).join(' · ')
  return (
    <figure className={classes(styles.original, className)}>
      {about && <Text as="p" size="meta" tone="muted" lines={1}>{about}</Text>}
      <div className={styles.paper}>
        <DocumentView
          load={load}
          label={title || filename || 'Dokument'}
          saveAs={filename || title || 'dokument'}
          unreadable="Kunne ikke vise PDF-en her. Åpne dokumentet i Zelto på nett."
        />
      </div>
    </figure>
  )
}
