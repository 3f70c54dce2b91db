/*
 * Shows the payment that a link points to, read from the shared `linkCards` store under its
 * company and id. An effect asks the store to fetch it, and the card draws a failure with a retry,
 * a waiting line or the payment, whichever the entry holds. The button hands the same company and
 * id to `openPayment`.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { openPayment } from '../../chat-core/bank/opening.ts'
import { isPaymentApprovable, paymentStatusText } from '../../chat-core/bank/payments.ts'
import { cardKey } from '../../chat-core/cards/linkCards.ts'
import type { PaymentLink } from '../../chat-core/cards/links.ts'
import { formatShortDate } from '../../chat-core/text/dates.ts'
import { formatMoney } from '../../chat-core/text/money.ts'
import { Row, Text } from '../kit/index.ts'
import { useBank, useStores } from '../stores.tsx'
import { CardButton } from './controls.tsx'
import { LinkCard, LoadFailure } from './LinkCard.tsx'
import styles from './LinkCard.module.css'
import { CardFactTiles } from './pieces.tsx'
import { useLinkCompany } from './useLinkCompany.ts'

/** For so long, a card may still show what it was before a visit to Pay. */
const VISIT_MS = 20_000

/** `place`: the company of the conversation. */
export function PaymentCard({ link, place }: { link: PaymentLink; place: string | null }) {
  const stores = useStores()
  const { bank, linkCards } = stores
  const company = useLinkCompany(link, place)
  const id = link.paymentId
  // Before the store has an entry, the empty object leaves both values undefined, which shows as
  // "Henter …".
  const { payment, loadError } = useStore(linkCards, state => state.payments[cardKey(company, id)]) ?? {}
  const load = () => void linkCards.getState().loadPayment(company, id)
  // True while the approval under way is for this very payment. The effect depends on it, so it
  // runs again both when that approval begins and when it ends.
  const isSent = useBank(({ approving }) => approving?.company === company && approving.paymentId === id)
  useEffect(() => {
    const { loadPayment, refreshPayment } = linkCards.getState()
    // Having left 5 seconds ago picks `loadPayment`; 20 seconds or more picks `refreshPayment`.
    const wasInPay = Date.now() - bank.getState().leftAt < VISIT_MS
    void (wasInPay ? loadPayment : refreshPayment)(company, id)
  }, [bank, linkCards, company, id, isSent])

  // Also chooses the button's title. The label adds "venter" only without a load error, since a
  // payment fetched earlier may still be in the entry.
  const isWaiting = payment !== undefined && isPaymentApprovable(payment)
  const due = formatShortDate(payment?.due_date)
  const reason = payment?.status_reason_text
  return (
    <LinkCard icon="pay" label={isWaiting && !loadError ? 'Betaling · venter' : 'Betaling'}>
      {loadError && <LoadFailure text={loadError} onRetry={load} />}
      {!loadError && !payment && <Text as="p" size="secondary" tone="muted">Henter …</Text>}
      {!loadError && payment && (
        <>
          <h3 className={styles.title}>{payment.to_name || 'Ukjent mottaker'}</h3>
          <CardFactTiles
            items={[
              { label: 'Beløp', value: formatMoney(payment.amount, payment.currency) },
              ...(due ? [{ label: 'Forfall', value: due }] : []),
            ]}
          />
          <Text as="p" size="secondary" tone="muted">{paymentStatusText(payment.status)}{reason && ` · ${reason}`}</Text>
          <Row wrap gap="sm">
            <CardButton
              grow
              kind="primary"
              title={isWaiting ? 'Kontroller betalingen' : 'Åpne i Pay'}
              onPress={() => openPayment(stores, { company, id })}
            />
          </Row>
        </>
      )}
    </LinkCard>
  )
}
