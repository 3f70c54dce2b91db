import type { Payment, PaymentApproval } from '../../chat-core/api/bank.ts'
import { fetchedAgoText } from '../../chat-core/bank/formats.ts'
import { isPaymentApprovable, paymentStatusText } from '../../chat-core/bank/payments.ts'
import { formatShortDate } from '../../chat-core/text/dates.ts'
import { formatMoney } from '../../chat-core/text/money.ts'
import {
  BackHeader, EmptyText, ErrorLine, LabelValueRow, Over, PrimaryPillButton, Row, ScrollArea, SectionHeader, StatusPill,
  Text, TextButton, useShownAt,
} from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { useBank, useStores } from '../stores.tsx'
import { useMinute } from '../useToday.ts'
import styles from './bank.module.css'
import { BankNoticeBanner } from './BankNotices.tsx'
import { paymentTone } from './rows.tsx'

/** One payment, which can be sent to the bank and signed there. */
export function BankPaymentDetail() {
  const { closePayment } = useStores().bank.getState()
  const payment = useBank(state => state.payment)
  const loading = useBank(state => state.paymentLoading)
  const error = useBank(state => state.paymentError)
  const notice = useBank(state => state.notice)
  const approval = useBank(state => state.approval)
  return (
    <Over onClose={closePayment}>
      <BackHeader
        title={payment?.to_name || 'Betaling'}
        subtitle={payment ? paymentStatusText(payment.status) : undefined}
        onBack={closePayment}
      />
      <ScrollArea className={styles.scroller} label="Betalingen" data-awaited={!payment || undefined}>
        <div className={styles.content}>
          {!payment && loading && <EmptyText text="" loading />}
          <ErrorLine text={error} />
          {payment && <PaymentFacts payment={payment} />}
          {/* Stays in the page, so that a screen reader follows it. */}
          <div role="status">{notice && <BankNoticeBanner {...notice} />}</div>
          {payment && isPaymentApprovable(payment) && <Approve />}
          {approval && <Signing approval={approval} />}
        </div>
      </ScrollArea>
    </Over>
  )
}

function PaymentFacts({ payment }: { payment: Payment }) {
  const now = useMinute()
  const { created_by: author, end_to_end_id: reference, status_at: at, status_reason_text: reason } = payment
  return (
    <>
      <div className={styles.sum}>{formatMoney(payment.amount, payment.currency)}</div>
      <div className={styles.about}>
        <StatusPill label={paymentStatusText(payment.status)} tone={paymentTone(payment)} />
        {at && <Text size="secondary" tone="muted">oppdatert {fetchedAgoText(at, now)}</Text>}
      </div>
      {reason && <Text as="p" size="secondary">{reason}</Text>}
      <SectionHeader label="Betalingen" />
      <div className={styles.facts}>
        <LabelValueRow label="Mottaker" value={payment.to_name || '—'} />
        <LabelValueRow label="Fra konto" value={payment.from_account || '—'} />
        <LabelValueRow label="Forfall" value={formatShortDate(payment.due_date) || '—'} />
        <LabelValueRow label="Type" value={payment.kind || '—'} />
        {author && <LabelValueRow label="Opprettet av" value={author} />}
        {reference && <LabelValueRow label="Referanse" value={reference} />}
      </div>
    </>
  )
}

function Approve() {
  const { bank } = useStores()
  const paymentId = useBank(state => state.paymentId)
  const approving = useBank(state => state.approving)
  const cameBack = useBank(state => state.cameBack)
  const shownAt = useShownAt()
  const isOther = useBank(({ approving: one, company }) => one !== null && (one.paymentId !== paymentId || one.company !== company))
  return (
    <>
      <Text as="p" size="secondary" tone="muted">
        {isOther
          ? `Vi venter på svar fra banken om ${approving?.name}. Etterpå kan denne betalingen godkjennes.`
          : 'Godkjenningen sendes til banken. Banken kan be om BankID i sitt eget vindu før den starter behandlingen.'}
      </Text>
      <PrimaryPillButton
        label="Godkjenn i banken"
        // Over the lists, where somebody may be about to press a row.
        data-costly={cameBack ? shownAt : true}
        busy={approving !== null}
        onPress={() => void bank.getState().approve(paymentId ?? '')}
      />
    </>
  )
}

function Signing({ approval: { sca, status } }: { approval: PaymentApproval }) {
  const { bank } = useStores()
  const openLink = useOpenLink()
  const url = sca?.url
  return (
    <>
      <SectionHeader label="Signering" />
      <div className={styles.facts}><LabelValueRow label="Status" value={status || '—'} /></div>
      <Row wrap gap="md">
        {typeof url === 'string' && url !== '' && (
          <PrimaryPillButton label="Åpne bankens signering" onPress={() => void openLink(url)} />
        )}
        <TextButton onPress={() => void bank.getState().refreshApproval()}>Oppdater status</TextButton>
      </Row>
    </>
  )
}
