import { memo } from 'react'
import type { InboxDocument } from '../../chat-core/api/documentInbox.ts'
import { isInboxEmpty, type DocumentInboxState } from '../../chat-core/documents/inboxStore.ts'
import {
  documentSourceLabel, documentStatusTone, documentTitle, formatDocumentAmount, isAddressDeliverable,
} from '../../chat-core/documents/inboxTexts.ts'
import { formatListTime } from '../../chat-core/text/dates.ts'
import {
  EmptyText, Middle, PillButton, Pressable, PrimaryPillButton, Row, ScrollArea, SectionHeader, Spinner, StatusPill,
  Text, useStill, walkRows,
} from '../kit/index.ts'
import { useInbox, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './inbox.module.css'
import { CopyAddressButton } from './CopyAddressButton.tsx'
import { uploadHint, UploadResult, usePickAndUpload } from './uploads.tsx'

export function InboxList() {
  const { documentInbox } = useStores()
  const rows = useStill(useInbox(state => state.rows))
  const offset = useInbox(state => state.offset)
  const isLoading = useInbox(state => state.loading)
  const isComing = useInbox(state => state.loading || hasOthers(state))
  const hasMore = useInbox(state => state.hasMore)
  const isEmpty = useInbox(isInboxEmpty)
  const emptyText = useInbox(inboxEmptyText)
  const today = useToday()
  const list = useInbox(({ company, tab, q }) => `${company} ${tab} ${q}`)
  const { page } = documentInbox.getState()
  return (
    <ScrollArea className={styles.rows} shows={`${list} ${offset}`} onKeyDown={event => walkRows(event, '[data-document]')}>
      {isEmpty && <WelcomeCard />}
      {rows.length === 0 && isComing && <Middle><Spinner size={24} /></Middle>}
      {rows.length === 0 && !isEmpty && emptyText && <EmptyText text={emptyText} />}
      <div role="list" aria-label="Dokumenter">
        {rows.map(row => <DocumentRow key={row.document_id} document={row} today={today} />)}
      </div>
      {(rows.length > 0 || offset > 0) && (
        <div className={styles.pages}>
          <PillButton label="Forrige" data-each-press disabled={offset === 0 || isLoading} onPress={() => page(-1)} />
          <PillButton label="Neste" data-each-press disabled={!hasMore || isLoading} onPress={() => page(1)} />
        </div>
      )}
    </ScrollArea>
  )
}

/** The last document of a page was handled, and another page is on its way. */
const hasOthers = ({ error, hasMore, offset }: DocumentInboxState) => !error && (hasMore || offset > 0)

/** '' while nobody knows yet whether there is anything. */
function inboxEmptyText(state: DocumentInboxState): string {
  const { company, countsKnown, counts, error, loading, q, tab } = state
  if (loading || error || hasOthers(state)) return ''
  if (!company) return 'Velg et selskap for å se dokumentinnboksen.'
  if (!countsKnown) return ''
  if (q) return 'Ingen dokumenter passer søket.'
  if (counts.all === 0) return 'Innboksen er tom. Send et dokument hit fra en samtale, eller til selskapets mottaksadresse.'
  return tab === 'needs_you'
    ? `Ingenting venter på deg. ${counts.all} dokumenter ligger i innboksen.`
    : 'Ingen dokumenter i denne fanen.'
}

const DocumentRow = memo(function DocumentRow({ document, today }: { document: InboxDocument; today: Date }) {
  const { documentInbox } = useStores()
  const { doc_type_label, document_no, title, filename, processing_label, reason, received_at, created_at } = document
  const name = documentTitle(document)
  const amount = formatDocumentAmount(document.total_amount, document.currency)
  const status = processing_label || 'Ukjent status'
  return (
    <div role="listitem">
      <Pressable
        className={styles.row}
        aria-label={[name, amount, status].filter(Boolean).join(', ')}
        data-document
        onPress={() => void documentInbox.getState().open(document.document_id)}
      >
        <Row gap={10}>
          <Text lines={1} weight="600" className={styles.grow}>{name}</Text>
          {amount && <Text className={styles.amount}>{amount}</Text>}
        </Row>
        <Text as="p" size="secondary" tone="muted" lines={1}>
          {[doc_type_label, document_no, title || filename].filter(Boolean).join(' · ')}
        </Text>
        <Row gap={10}>
          <StatusPill label={status} tone={documentStatusTone(document)} />
          <Text size="secondary" lines={1} className={styles.grow}>{reason}</Text>
          <Text size="meta" tone="muted" className={styles.when}>
            {[formatListTime(received_at || created_at, today), documentSourceLabel(document)].filter(Boolean).join(' · ')}
          </Text>
        </Row>
      </Pressable>
    </div>
  )
})

/** In an inbox to which nothing ever came: how something does. */
function WelcomeCard() {
  const address = useInbox(state => state.address)
  const isLoaded = useInbox(state => state.addressLoaded)
  const isUploading = useInbox(state => state.uploading)
  const pickAndUpload = usePickAndUpload()
  return (
    <section className={styles.welcome} aria-label="Dokumentene starter her">
      <SectionHeader label="Dokumentene starter her" />
      <Text as="p">
        Send en e-post med vedlegg til adressen under, eller last opp PDF-er og bilder. AI leser dokumentet og legger det i køen din.
      </Text>
      <div>
        <Text as="p" size="meta" tone="muted">E-post</Text>
        <Text as="p" weight="600" className={styles.selectable}>
          {address?.address?.trim() || (isLoaded ? 'Ingen dokumentadresse er satt opp.' : 'Henter …')}
        </Text>
      </div>
      {address?.status === 'paused' && <Text as="p" tone="danger">E-postmottak er på pause</Text>}
      {isLoaded && address && !isAddressDeliverable(address) && (
        <Text as="p" size="secondary" tone="muted">
          Adressen er reservert, men ingen e-post kommer fram til den ennå — ikke gi den til en leverandør. Last opp dokumenter eller send dem i chat i mellomtiden.
        </Text>
      )}
      <div className={styles.buttons}>
        <PrimaryPillButton label="Last opp" busy={isUploading} onPress={pickAndUpload} />
        <CopyAddressButton />
        <Text size="meta" tone="muted">{uploadHint}</Text>
      </div>
      <UploadResult />
    </section>
  )
}
