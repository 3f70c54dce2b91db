/*
 * Sets an alert as it was sent beside the customer's status now, with the actions that status
 * allows. The state of the stored card steers it all: only when ready or loading is there a
 * customer, and the limit, the closure and the credit switch all need one. The reasons for the
 * alert show in every state. After a switch the store is told, and a new `turn` on the card gives
 * the switch button a fresh start.
 */
import { use } from 'react'
import { useStore } from 'zustand'
import { creditCustomerPath, type CreditCustomer } from '../../chat-core/api/credit.ts'
import { cardKey } from '../../chat-core/cards/linkCards.ts'
import type { CreditAlert, CreditCustomerLink } from '../../chat-core/credit/alerts.ts'
import { FRESH_MS, type CustomerCard } from '../../chat-core/credit/creditStore.ts'
import { canNoticeClosure, creditAlertBlocks, creditSwitch, isClosureScheduled } from '../../chat-core/credit/customers.ts'
import { formatClock } from '../../chat-core/text/dates.ts'
import { CardBlockView, CardView } from '../cards/CardView.tsx'
import { CardButton } from '../cards/controls.tsx'
import { PostActionButton } from '../cards/PostActionButton.tsx'
import { cardScopeContext } from '../cards/useBegun.ts'
import { useLinkCompany } from '../cards/useLinkCompany.ts'
import { classes, Spinner, TextButton } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { useStores } from '../stores.tsx'
import { useMinute } from '../useToday.ts'
import { named } from './CardToggle.tsx'
import { ClosureNoticePanel } from './ClosureNoticePanel.tsx'
import styles from './credit.module.css'
import { CreditAlertReasons } from './CreditAlertReasons.tsx'
import { CreditLimitEditor } from './CreditLimitEditor.tsx'
import { CreditThreadPanel } from './CreditThreadPanel.tsx'
import { Receipt } from './Receipt.tsx'
import { useShownFor } from './useShownFor.ts'

export type CreditCustomerCardProps = {
  link: CreditCustomerLink
  alert: CreditAlert
  /** The company of the conversation. Customer numbers begin anew in each. */
  place: string | null
}

/** An alert about a customer who doesn't pay, with how things stand now and what can be done. */
export function CreditCustomerCard({ link, alert, place }: CreditCustomerCardProps) {
  const { credit } = useStores()
  const openLink = useOpenLink()
  // The scope around this card, under which begun input is kept. The switch at the bottom gets a
  // narrower one with `turn` added: scope 'a' and turn 2 give 'a 2', so nothing begun in an
  // earlier turn is taken up again. The same `turn` is the button's key, which mounts it anew.
  const scope = use(cardScopeContext)
  const company = useLinkCompany(link, place)
  const no = link.customerNo
  // The fallback is one shared object in the loading state, so the card looks as if it is fetching
  // before the store has an entry.
  const card = useStore(credit, state => state.customers[cardKey(company, no)]) ?? unknown
  useShownFor(cardKey(company, no), () => void credit.getState().refreshCustomer(company, no))

  const { state, receipt, turn } = card
  // While loading, the last customer is kept if there is one, and otherwise `likely` fills the
  // place. In the denied, missing and error states there is none.
  const isLoading = state === 'loading'
  // Nobody may decide on old figures. They can't be seen, and only keep the room for the new ones.
  const customer = state === 'ready' || isLoading ? (card.customer ?? likely) : undefined
  // The heading has to be the first block, as its title also tells the switch button what it is
  // about. While loading its badge becomes a neutral '…', since the old one may no longer hold.
  // The facts may be missing and are then left out.
  const [heading, facts] = creditAlertBlocks(alert, link, customer)
  const live = isLoading ? styles.waiting : undefined
  // An action that got no answer comes this way too, with an empty text, because nothing can be
  // told about how it went.
  const switched = (told: string) => void credit.getState().switched(company, no, told)
  return (
    <CardView card={{ blocks: [isLoading ? { ...heading, badge: '…', badgeTone: 'neutral' } : heading] }}>
      {facts && <div className={live}><CardBlockView block={facts} /></div>}
      <Status card={card} onLoad={() => void credit.getState().loadCustomer(company, no)} />
      <Receipt text={receipt} />
      {customer && (
        <div className={classes(styles.steps, isLoading && styles.waiting)}>
          <CreditLimitEditor customer={customer} company={company} customerNo={no} />
          {(canNoticeClosure(customer) || isClosureScheduled(customer.closure)) && (
            <ClosureNoticePanel company={company} customerNo={no} closure={customer.closure} />
          )}
        </div>
      )}
      <div>
        {state !== 'denied' && <CreditThreadPanel company={company} customerNo={no} />}
        <CreditAlertReasons alert={alert} />
      </div>
      {customer && (
        <div className={live}>
          <cardScopeContext.Provider value={scope && `${scope} ${turn}`}>
            <PostActionButton
              key={turn}
              grow
              company={company}
              about={heading.title}
              action={creditSwitch(customer, creditCustomerPath(no))}
              onActed={switched}
              onUnanswered={() => switched('')}
            />
          </cardScopeContext.Provider>
        </div>
      )}
      <div><CardButton role="link" title="Se full historikk" onPress={() => void openLink(link.url)} /></div>
    </CardView>
  )
}

/**
 * Reading time 0 means never read. It isn't shown, since the status line gives a time only when
 * the state is ready.
 */
const unknown: CustomerCard = { state: 'loading', readAt: 0, receipt: '', turn: 0 }

/** Takes as much room as most do. */
const likely: CreditCustomer = { open_entry_count: 1, overdue: 1, max_days_overdue: 1, credit_limit: 1000 }

/**
 * Tells in one line how the live status stands and offers to fetch it again. Only a failure is
 * marked as an alert and turns the button into a retry; while loading the button is disabled, so
 * that a second press can't start another fetch.
 */
function Status({ card: { state, readAt }, onLoad }: { card: CustomerCard; onLoad: () => void }) {
  // The ticking minute renders the line again, so that 'nå' gives way to a clock time without
  // anything new from the store.
  const now = useMinute()
  // Strictly less than, so a reading exactly FRESH_MS old shows its clock time. A `readAt` later
  // than `now` gives a negative difference and counts as new.
  const isNew = now.getTime() - readAt < FRESH_MS
  const isLoading = state === 'loading'
  const hasFailed = state === 'error'
  const text = state === 'ready'
    ? `Live kundestatus · Oppdatert ${isNew ? 'nå' : formatClock(readAt)}`
    : stateTexts[state]
  return (
    <div className={styles.status}>
      {isLoading && <Spinner size={14} />}
      <span className={classes(styles.statusText, hasFailed && styles.bad)} role={hasFailed ? 'alert' : undefined}>{text}</span>
      <TextButton
        {...(hasFailed ? named('Prøv igjen', 'Prøv å hente kundestatus på nytt') : named('Oppdater', 'Oppdater kundestatus'))}
        disabled={isLoading}
        onPress={onLoad}
      >
        {hasFailed ? 'Prøv igjen' : 'Oppdater'}
      </TextButton>
    </div>
  )
}

/**
 * There is no entry for 'ready', whose text is built from the reading time. A new state needs an
 * entry here, or the lookup in Status won't compile.
 */
const stateTexts = {
  loading: 'Henter live kundestatus …',
  denied: 'Du har ikke tilgang til kredittkontroll i dette selskapet.',
  missing: 'Kunden finnes ikke i dette selskapet.',
  error: 'Kunne ikke hente kundestatus. Prøv igjen.',
} as const
