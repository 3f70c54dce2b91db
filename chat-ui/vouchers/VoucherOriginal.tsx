import { useMemo } from 'react'
import type { VoucherCard } from '../../chat-core/api/vouchers.ts'
import { OriginalDocumentView } from '../documents/OriginalDocumentView.tsx'
import { ScrollArea, SectionHeader, Text, TextButton } from '../kit/index.ts'
import { useVouchers } from '../stores.tsx'
import styles from './card.module.css'
import { useOpenVoucherOnWeb } from './useOpenVoucherOnWeb.ts'

const fileKinds: Readonly<Record<string, string>> = { ehf_xml: 'EHF', pdf: 'Faktura' }

/** The paper beside the voucher, in a column of its own. */
export function VoucherOriginalPanel() {
  const card = useVouchers(state => state.card)
  const kinds = card?.original?.files?.map(({ kind }) => fileKinds[kind ?? ''] ?? 'Vedlegg') ?? []
  return (
    <ScrollArea className={styles.body}>
      <SectionHeader label="Original" action={kinds.length > 0 && <Text size="meta" tone="muted">{kinds.join(' · ')}</Text>} />
      {card ? <VoucherOriginal card={card} height={680} /> : <Text as="p" tone="muted">Velg et bilag.</Text>}
    </ScrollArea>
  )
}

export function VoucherOriginal({ card: { doc, original }, height }: { card: VoucherCard; height: number }) {
  const company = useVouchers(state => state.company)
  const openOnWeb = useOpenVoucherOnWeb()
  const { document_id, reason } = original ?? {}
  const files = original?.files ?? []
  const file = files.find(({ kind }) => kind === 'pdf') ?? files[0]
  const document = useMemo(
    () => document_id
      ? { document_id, title: file?.name || `Bilag ${doc}`, filename: file?.name, mime_type: file?.mime_type }
      : null,
    [doc, document_id, file?.mime_type, file?.name],
  )
  if (document) {
    return <div className={styles.original} style={{ height }}><OriginalDocumentView key={document.document_id} company={company} document={document} /></div>
  }
  const hasFiles = files.length > 0
  return (
    <div className={styles.noOriginal}>
      <p>{reason || (hasFiles ? 'Originalen ligger i Visma og vises på web.' : 'Bilaget har ingen original i Zelto.')}</p>
      {hasFiles && <TextButton onPress={() => openOnWeb(doc)}>Åpne originalen på web ↗</TextButton>}
    </div>
  )
}
