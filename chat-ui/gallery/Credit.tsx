/*
 * Renders a customer card for each entry in `customers` and a case card for each in `cases`, so
 * their states can be compared side by side. The cards load through a chat store whose `fetch`
 * looks the answer up in these tables. States that otherwise take typing or clicking, such as
 * drafts and an error, are put into the stores before the first render. They reach the right card
 * by a key that starts with its scope, `a#` and the id.
 */
import { useState } from 'react'
import type { CreditCase, CreditCustomer } from '../../chat-core/api/credit.ts'
import { createBegun } from '../../chat-core/cards/begun.ts'
import { createPostActions } from '../../chat-core/cards/postActions.ts'
import { createChatStore } from '../../chat-core/chat/chatStore.ts'
import { parseCreditAlert } from '../../chat-core/credit/alerts.ts'
import { createCreditStore } from '../../chat-core/credit/creditStore.ts'
import { closureNoticeReasons, creditLimitReasons } from '../../chat-core/credit/customers.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { firstOf } from '../cards/ReasonField.tsx'
import { cardScopeContext } from '../cards/useBegun.ts'
import { CreditCaseCard } from '../credit/CreditCaseCard.tsx'
import { CreditCustomerCard } from '../credit/CreditCustomerCard.tsx'
import { HostProvider } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import styles from './gallery.module.css'

/**
 * The percentage fits the amounts: 24 650 of 30 000 is 82.2 when rounded. Change them together.
 */
const figures: CreditCustomer = { outstanding: 24_650, overdue: 18_450, open_entry_count: 5, max_days_overdue: 34, credit_limit: 30_000, limit_utilization_pct: 82.2 }

/** By customer number. A status in the place of a record is a refusal; 0 never answers. */
const customers: Readonly<Record<string, CreditCustomer | number>> = {
  1: { name: 'Kafé Måken', dnb_rating: 'B', ...figures },
  2: { name: 'Giske Grillbar', ...figures, credit_denied: 1, brreg_live: { active: false } },
  3: { name: 'Brosundet Selskapslokaler', ...figures, closure: { status: 'scheduled', deadline: '2027-01-12', channels: ['email', 'sms'], reason: 'Gjentatt mislighold' } },
  4: { name: 'Sunnmøre Barnehage', outstanding: 6_480, overdue: 0, credit_limit: null },
  5: 0,
  6: 403,
  7: 404,
  8: 503,
}

const pending: CreditCase = {
  status: 'pending', action: 'STENG', customer_no: 1, customer_name: 'Kafé Måken', reason: 'To purringer har ikke hjulpet.',
  evidence: ['18 450 kr er forfalt.', 'Løftet ble ikke holdt.', 'Posten kom i retur.', 'De bestiller hver dag.'],
  signals: ['I_INKASSO'], confidence: 87, packages_30d: 22, overdue: 18_450, max_days_overdue: 34, credit_limit: 30_000,
}
/**
 * The cases below spread this and then set `status`. That order matters, since the spread still
 * carries `pending`.
 */
const decided = { ...pending, decided_by: 'hanne.dahl@solbakken.example', decision_note: 'Gjentatt mislighold' }
const cases: Readonly<Record<string, object | number>> = {
  steng: { case: pending, queue: { position: 1, total: 3 }, context: ['Handlet første gang for fire år siden.'], can_decide: true },
  sett: { case: { ...pending, action: 'FØLG_OPP', signals: [] }, can_decide: true },
  lese: { case: pending, can_decide: false },
  ferdig: { case: { ...decided, status: 'executed' } },
  feilet: { case: { ...decided, status: 'exec_failed', error: 'Visma svarte ikke.' } },
  erstattet: { case: { ...decided, status: 'superseded' } },
  borte: 404,
}
/**
 * One item out of a total of seven, so the thread has more than it shows.
 */
const thread = {
  items: [{ at: '2027-01-05T12:00:00Z', kind: 'notice', label: 'Purring', delivery: 'delivered' }],
  total: 7,
  inbox: { ready: false, detail: 'Kredittpostkassen er ikke koblet til.' },
}

function createStores(): Stores {
  const notices = createNoticeStore()
  const chat = createChatStore({
    notices,
    async fetch(url) {
      // Drops the empty string before the first slash and two more segments:
      // `/a/b/customers/2/thread` gives `customers`, `2` and `thread`.
      const [what, id = '', more] = new URL(url).pathname.split('/').slice(3)
      // A thread is checked for first, so it is the same for every customer, even one whose record
      // is refused. What isn't a case is looked up as a customer.
      const answer = more === 'thread' ? thread : what === 'cases' ? cases[id] : customers[id]
      // Never settles, which keeps the card loading. It has to come before the next check, because
      // 0 is a number too and `Response.json` throws on that status.
      if (answer === 0) return new Promise<Response>(() => {})
      // Customer 6 becomes an empty answer with status 403. An id must be in its table, as
      // undefined can't be turned into JSON.
      return typeof answer === 'number' ? Response.json({}, { status: answer }) : Response.json(answer)
    },
  })
  const begun = createBegun(chat)
  const credit = createCreditStore(chat, { notices })
  // The first part of each key must match the scope given to the card in `Credit`, or the draft
  // belongs to no card. The space at the end of the notice key is part of it.
  begun.setState({
    'a#1 limit': 'ti tusen',
    'a#1 limit reason': firstOf(creditLimitReasons),
    'a#1 notice ': { days: 3, hasSms: true, reason: { picked: null, written: 'Halvferdig' } },
    'a#2 thread': true,
    'a#2 reasons': true,
    'a#sett decide': { decision: 'block_anyway', reason: firstOf(closureNoticeReasons) },
  })
  credit.setState({ steps: { 'a#1 limit': { error: 'Skriv en gyldig kredittgrense på 0 kr eller mer.' } } })
  // Customer 2 has its thread open from the start, so it is fetched here without waiting for a
  // click.
  void credit.getState().loadThread('solbakken', '2')
  return { begun, chat, credit, notices, postActions: createPostActions(chat, { notices }) } as Partial<Stores> as Stores
}

/**
 * Shared by all the customer cards. The assertion rests on this text having the form the parser
 * expects, so edit the wording with care.
 */
const alert = parseCreditAlert(
  '🔔 Kredittregel utløst\nEn kunde (1)\nRegel: Forfalt i mer enn 30 dager\nRing dem først.\n• 18 450 kr er forfalt\nNB: De bestiller hver dag.',
)!

/** Both cards about customers who don't pay, in every state. */
export function Credit() {
  // Kept for the life of the page. `createStores` also starts a request, so it must not run on
  // each render.
  const [stores] = useState(createStores)
  const url = 'https://stage.zelto.localhost/kredittkontroll'
  return (
    <HostProvider host={{ openLink: async () => {} }}>
      <StoresProvider stores={stores}>
        <main className={styles.credit}>
          {Object.keys(customers).map(customerNo => (
            <cardScopeContext.Provider key={customerNo} value={`a#${customerNo}`}>
              <CreditCustomerCard link={{ url, customerNo, company: 'solbakken' }} alert={alert} place={null} />
            </cardScopeContext.Provider>
          ))}
          {Object.keys(cases).map(caseId => (
            <cardScopeContext.Provider key={caseId} value={`a#${caseId}`}>
              <CreditCaseCard link={{ url, caseId, company: 'solbakken' }} place={null} />
            </cardScopeContext.Provider>
          ))}
        </main>
      </StoresProvider>
    </HostProvider>
  )
}
