import { useState } from 'react'
import type { InboxDocument } from '../../chat-core/api/documentInbox.ts'
import { documentPlace } from '../../chat-core/documents/inboxStore.ts'
import {
  documentSourceLabel, documentStatusTone, formatDocumentAmount, formatDocumentDate, isOrderConfirmation,
} from '../../chat-core/documents/inboxTexts.ts'
import { formatDayAndClock } from '../../chat-core/text/dates.ts'
import { OriginalDocumentView } from '../documents/OriginalDocumentView.tsx'
import {
  classes, ErrorLine, LabelValueRow, Middle, Over, PillButton, PrimaryPillButton, SectionHeader, Spinner, StatusPill,
  TabStrip, Text, TextArea, useWindowSize,
} from '../kit/index.ts'
import { useInbox, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import { useToldHere } from '../useToldHere.ts'
import { Handling } from './Handling.tsx'
import styles from './inbox.module.css'
import { useOpenOnWeb } from './openOnWeb.ts'
import { RegisteredValues } from './RegisteredValues.tsx'

/** From this width of the window the paper stands beside what was read from it. */
const wideDetailWidth = 1024

const sides = [
  { key: 'review', label: 'AI og behandling' },
  { key: 'original', label: 'Originaldokument' },
] as const

/** The open document. It lies over the list. */
export function InboxDetail() {
  const { documentInbox } = useStores()
  const company = useInbox(state => state.company)
  const document = useInbox(state => state.detail?.document)
  const isLoading = useInbox(state => state.detailLoading)
  const error = useInbox(state => state.detailError)
  const isWide = useWindowSize().width >= wideDetailWidth
  const [side, setSide] = useState<(typeof sides)[number]['key']>('review')
  return (
    <Over className={classes(styles.detail, !isWide && styles.scroller)}>
      <div className={styles.back}>
        <PillButton label="← Tilbake til køen" onPress={documentInbox.getState().close} />
      </div>
      {isLoading && !document && <Middle><Spinner size={24} /></Middle>}
      {!isLoading && (error || !document) && <ErrorLine inset text={error || 'Dokumentet finnes ikke i innboksen.'} />}
      {document && !error && (
        <>
          <Summary document={document} />
          {!isWide && <TabStrip tabs={sides} value={side} onChange={setSide} />}
          <div className={classes(styles.columns, isWide && styles.wide)}>
            {/* What is being written stays while somebody looks at the paper. */}
            <div className={styles.original} hidden={!isWide && side !== 'original'}>
              {isWide && <SectionHeader label="Originaldokument" />}
              {(isWide || side === 'original') && <OriginalDocumentView company={company} document={document} />}
            </div>
            <div className={classes(styles.review, isWide && styles.scroller)} hidden={!isWide && side !== 'review'}>
              <Review document={document} />
            </div>
          </div>
        </>
      )}
    </Over>
  )
}

function Summary({ document }: { document: InboxDocument }) {
  const today = useToday()
  useToldHere(documentPlace(document.document_id))
  const notice = useInbox(state => state.notice)
  const { created_at, currency, doc_type_label, document_no, filename, received_at, sender_email } = document
  const { processing_label, supplier_name, supplier_order_no, title, total_amount } = document
  const notRead = 'Ikke lest'
  const received = formatDayAndClock(received_at || created_at, today)
  return (
    <header className={styles.summary}>
      <div role={notice?.tone === 'error' ? 'alert' : 'status'}>
        {notice && <Text as="p" tone={notice.tone === 'error' ? 'danger' : 'accent'} weight="600">{notice.text}</Text>}
      </div>
      <div className={styles.heading}>
        <Text as="h1" size="sectionTitle" weight="600">{title || filename || 'Dokument'}</Text>
        <StatusPill label={processing_label || 'Ukjent status'} tone={documentStatusTone(document)} />
      </div>
      <Text as="p" size="secondary" tone="muted">{[doc_type_label, sender_email].filter(Boolean).join(' · ')}</Text>
      <div className={styles.facts}>
        <LabelValueRow label="Leverandør" value={supplier_name || notRead} />
        <LabelValueRow label="Dokumentnummer" value={document_no || supplier_order_no || notRead} />
        <LabelValueRow label="Dokumentdato" value={formatDocumentDate(document.document_date) || notRead} />
        <LabelValueRow label="Totalt inkl. MVA" value={formatDocumentAmount(total_amount, currency) || notRead} />
        <LabelValueRow label="Mottatt" value={[documentSourceLabel(document), received].filter(Boolean).join(' · ')} />
      </div>
    </header>
  )
}

function Review({ document }: { document: InboxDocument }) {
  const today = useToday()
  const ai = useInbox(state => state.detail?.ai)
  const outcome = useInbox(state => state.detail?.outcome)
  const note = useInbox(state => state.note)
  const isPurchase = isOrderConfirmation(document)
  return (
    <>
      <section>
        <SectionHeader label="Dette har AI lest" />
        <Text as="p" className={styles.selectable}>{ai?.summary || ai?.error || 'Ingenting er lest ennå.'}</Text>
      </section>
      {!isPurchase && <RegisteredValues document={document} />}
      {isPurchase && <PurchaseReview document={document} />}
      {!isPurchase && outcome?.status && (
        <section>
          <SectionHeader label="Behandlingen er fullført" />
          <Text as="p">{[outcome.actor, formatDayAndClock(outcome.at, today)].filter(Boolean).join(' · ')}</Text>
          {/* Somebody else was faster. */}
          {note.trim() && (
            <TextArea readOnly label="Notatet ditt ble ikke lagret" hint="Du kan kopiere det til du lukker dokumentet." value={note} />
          )}
        </section>
      )}
      {!isPurchase && !outcome?.status && <Handling document={document} />}
      {ai?.text && (
        <section>
          <SectionHeader label="Teksten som er lest" />
          <Text as="p" size="secondary" className={styles.text}>{ai.text.slice(0, 4000)}</Text>
        </section>
      )}
    </>
  )
}

function PurchaseReview({ document }: { document: InboxDocument }) {
  const openOnWeb = useOpenOnWeb(document)
  return (
    <section>
      <SectionHeader label="Innkjøpsgjennomgang" />
      <Text as="p">
        Dette er et innkjøpsdokument med linjer, varekobling og prisavvik. Behandlingen skjer i innkjøpsgjennomgangen i Zelto på nett.
      </Text>
      <div className={styles.buttons}>
        <PrimaryPillButton label="Åpne innkjøpsgjennomgangen ↗" onPress={openOnWeb} />
      </div>
    </section>
  )
}
