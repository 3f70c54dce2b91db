import { useState } from 'react'
import type { VoucherCard } from '../../chat-core/api/vouchers.ts'
import {
  bucketOf, dueText, formatIsoDate, formatVoucherMoney, sortedVoucherChecks, unknownSupplierText, voucherChecksError,
} from '../../chat-core/vouchers/texts.ts'
import {
  classes, LabelValueRow, Middle, Pressable, ScrollArea, SectionHeader, Spinner, TabStrip, Text, TextButton,
} from '../kit/index.ts'
import { useStores, useVouchers } from '../stores.tsx'
import { Banner, VoucherPill } from './pieces.tsx'
import { VoucherApproveBar } from './VoucherApproveBar.tsx'
import { VoucherChecksList } from './VoucherChecksList.tsx'
import { VoucherOriginal } from './VoucherOriginal.tsx'
import { VoucherPostingLines } from './VoucherPostingLines.tsx'
import styles from './card.module.css'

/** The open voucher: what will be posted, what speaks against it, and the button that does it. */
export function VoucherCardView({ hasBack, hasOriginal }: { hasBack?: boolean; hasOriginal: boolean }) {
  const { vouchers } = useStores()
  const card = useVouchers(state => state.card)
  return (
    <div className={styles.view} data-awaited={!card || undefined}>
      {hasBack && (
        <Pressable className={styles.back} aria-label="Tilbake til køen" onPress={vouchers.getState().close}>‹ Køen</Pressable>
      )}
      {card ? <Card key={card.doc} card={card} hasOriginal={hasOriginal} /> : <NoCard />}
    </div>
  )
}

function NoCard() {
  const { vouchers } = useStores()
  const doc = useVouchers(state => state.openDoc)
  const isLoading = useVouchers(state => state.cardLoading)
  const error = useVouchers(state => state.cardError)
  return (
    <Middle>
      {isLoading && <Spinner size={24} />}
      {error ? <Text as="p" role="alert" tone="danger">{error}</Text> : <p>Henter bilag {doc} …</p>}
      {error && doc && <TextButton onPress={() => void vouchers.getState().open(doc)}>Prøv igjen</TextButton>}
    </Middle>
  )
}

type Tab = 'lines' | 'checks'

function Card({ card, hasOriginal }: { card: VoucherCard; hasOriginal: boolean }) {
  const [tab, setTab] = useState<Tab>('lines')
  const checks = sortedVoucherChecks(card)
  const stops = checks.filter(({ blocks_approval }) => blocks_approval).length
  const passed = checks.filter(({ outcome }) => outcome === 'ok').length
  const tabs = [
    { key: 'lines', label: 'Kontering' },
    { key: 'checks', label: stops > 0 ? `Kontroller · ${stops} stopper` : `Kontroller ${passed}/${checks.length}` },
  ] as const
  const notes = card.notes?.join(' ')
  return (
    <>
      <ScrollArea className={styles.body} label={`Bilag ${card.doc}`}>
        <CardHeader card={card} />
        <Facts card={card} />
        <StatusReason card={card} />
        <TabStrip dense tabs={tabs} value={tab} onChange={setTab} />
        {tab === 'lines'
          ? <VoucherPostingLines card={card} />
          : <VoucherChecksList checks={checks} error={voucherChecksError(card)} />}
        {hasOriginal && (
          <section>
            <SectionHeader label="Original" />
            <VoucherOriginal card={card} height={520} />
          </section>
        )}
        {notes && <Text as="p" size="meta" tone="muted">{notes}</Text>}
      </ScrollArea>
      <VoucherApproveBar card={card} />
    </>
  )
}

function CardHeader({ card: { doc, header, status, supplier } }: { card: VoucherCard }) {
  const days = useVouchers(state => state.queue?.items.find(item => item.doc === doc)?.days_to_due)
  const bucket = bucketOf(status)
  const due = dueText(days)
  const isLate = due.late && status !== 'bokfort'
  const about = [
    supplier?.org_no && `org. ${supplier.org_no}`,
    supplier?.supplier_no && `leverandør ${supplier.supplier_no}`,
    header?.invoice_no && `faktura ${header.invoice_no}`,
  ]
  return (
    <header>
      <div className={styles.status}>
        {bucket && <VoucherPill dot label={bucket.label} tone={bucket.tone} />}
        <Text size="meta" tone="muted">
          Bilag {doc} · serie {header?.voucher_series_no || '—'} · verdidato {formatIsoDate(header?.value_date)}
        </Text>
      </div>
      <Text as="h2" size="sectionTitle" weight="600">{supplier?.name || unknownSupplierText}</Text>
      <Text as="p" size="secondary" tone="muted">{about.filter(Boolean).join(' · ')}</Text>
      <div className={styles.money}>
        <span className={styles.amount}>{formatVoucherMoney(header?.amount, header?.currency)}</span>
        <Text size="secondary" className={classes(isLate && styles.late)}>
          Forfall {formatIsoDate(header?.due_date)} · {due.text}
        </Text>
      </div>
    </header>
  )
}

function Facts({ card: { header, supplier } }: { card: VoucherCard }) {
  const facts = [
    ['Fakturadato', formatIsoDate(header?.invoice_date)],
    ['KID', header?.kid],
    ['Kontonr.', supplier?.bank_account],
    ['Mottatt', formatIsoDate(header?.received_date)],
    ['Deres ref.', header?.buyer_reference],
  ] as const
  return (
    <div className={styles.facts}>
      {facts.map(([label, value]) => <LabelValueRow key={label} label={label} value={value || '—'} />)}
    </div>
  )
}

function StatusReason({ card: { rule_suggestions, status, status_reason } }: { card: VoucherCard }) {
  if (!status_reason) return null
  const rule = rule_suggestions?.[0]
  const hits = rule?.hits ? ` · ${rule.hits} treff` : ''
  return (
    <Banner tone={bucketOf(status)?.tone ?? 'gray'}>
      <p>{status_reason}</p>
      {rule && <p>Visma-forslag {rule.rule_no}: konto {rule.account_no || '—'}{hits}. Godkjennes under Regler på web.</p>}
    </Banner>
  )
}
