/*
 * Fills the credit tables with an example for two companies: roles, customers, threads and cases,
 * and in the full size a channel of messages about them. Dates are counted from the workspace
 * clock, so the example is equally fresh whenever it is made. Customers go in first, then the
 * café's thread, then cases that refer to customers by number, and last messages that link to
 * cases by id. Amounts, numbers and ids are repeated by hand in the texts, so a change to a
 * customer has to be followed through cases and messages.
 */
import { calendarAddDays } from '../../../common/calendarDays.ts'
import { ASSISTANT_EMAIL, ENVIRONMENTS } from '../../../common/settings.ts'
import type { Core, Example } from '../../core/core.ts'
import { invoiceOf, totalsOf } from '../../sample/invoices.ts'
import type { Closure, Customer } from './credit.ts'
import { addToThread } from './thread.ts'

/**
 * What is particular to one customer; `sampleCredit` fills in the rest. The closure is an object
 * here and becomes JSON text on the way into the table.
 */
type Figures = Partial<Omit<Customer, 'company' | 'closure'>> & { closure?: Closure }

const DAY = 86_400_000

/** What the haulier has driven for the bakery and not been paid for yet. */
const haulage = totalsOf(invoiceOf('frakt-april')).total

/** Customer numbers begin anew in each company. */
function customersOf(today: string): Readonly<Record<'solbakken' | 'fjordfrakt', Readonly<Record<string, Figures>>>> {
  // Still running when the example is made. Its customer isn't one that `pays`, so from 06:00 four
  // days after today it is executed and the credit is blocked.
  const warned: Closure = {
    status: 'scheduled',
    deadline: calendarAddDays(today, 3),
    channels: ['email', 'sms'],
    reason: 'Purringer uten respons',
  }
  // `ways` is searched for words, so one customer can have several: Moa Kantine is both `silent`,
  // which makes an approved block fail, and `unreachable`, which makes a warning bounce.
  return {
    solbakken: {
      10020: { name: 'Kafé Måken', dnb_rating: 'B', outstanding: 24_650, overdue: 18_450, open_entry_count: 5, max_days_overdue: 34, credit_limit: 30_000, ways: 'pays' },
      10021: { name: 'Fjellstua', dnb_rating: 'A', outstanding: 25_100, overdue: 2_340, open_entry_count: 4, max_days_overdue: 6, credit_limit: 25_000 },
      10022: { name: 'Hotell Utsikten', dnb_rating: 'AA', outstanding: 88_200, overdue: 12_300, open_entry_count: 9, max_days_overdue: 11, credit_limit: 120_000, ways: 'exempt' },
      10023: { name: 'Brosundet Selskapslokaler', dnb_rating: 'C', outstanding: 41_900, overdue: 41_900, open_entry_count: 3, max_days_overdue: 52, credit_limit: 40_000, closure: warned },
      10024: { name: 'Sunnmøre Barnehage', outstanding: 6_480, open_entry_count: 2 },
      10025: { name: 'Giske Grillbar', dnb_rating: 'C', credit_denied: 1, outstanding: 15_720, overdue: 15_720, open_entry_count: 2, max_days_overdue: 71, credit_limit: 10_000 },
      10026: { name: 'Havblikk Pensjonat', credit_denied: 1, outstanding: 3_950, overdue: 3_950, open_entry_count: 1, max_days_overdue: 128, credit_limit: 5_000, is_active: 0 },
      10027: { name: 'Moa Kantine', dnb_rating: 'B', outstanding: 19_300, overdue: 19_300, open_entry_count: 4, max_days_overdue: 45, credit_limit: 20_000, ways: 'silent unreachable' },
    },
    fjordfrakt: {
      10020: { name: 'Sundet Bilverksted', dnb_rating: 'C', outstanding: 212_400, overdue: 96_750, open_entry_count: 11, max_days_overdue: 63, credit_limit: 150_000 },
      10021: { name: 'Solbakken Bakeri', dnb_rating: 'AA', outstanding: haulage, open_entry_count: 1, credit_limit: 60_000 },
      10022: { name: 'Møbelhuset Vest', dnb_rating: 'B', credit_denied: 1, outstanding: 74_300, overdue: 74_300, open_entry_count: 6, max_days_overdue: 90, credit_limit: 50_000 },
    },
  }
}

export function sampleCredit(core: Core, { size, email }: Example): void {
  const { clock, db } = core
  // Approvers can decide and change, while a reader can only look. The role isn't tied to a
  // company; access to each company is checked separately, when a request comes in.
  for (const name of ['Hanne', 'Ingrid']) db.run(`INSERT INTO credit_roles VALUES (?, 'approver')`, email(name))
  db.run(`INSERT INTO credit_roles VALUES (?, 'reader')`, email('Marte'))

  const ago = (days: number) => clock.iso(clock.now() - days * DAY)
  for (const [company, customers] of Object.entries(customersOf(clock.iso().slice(0, 10)))) {
    // The closure is taken out of the figures. Left in, the spread below would put the object back
    // over its JSON text.
    for (const [no, { closure, ...figures }] of Object.entries(customers)) {
      // The defaults come first so that the figures can override them. A customer who leaves out
      // `overdue`, like Sunnmøre Barnehage, owes money but none of it late.
      const customer = {
        company, customer_no: no, name: '', credit_denied: 0, dnb_rating: null, outstanding: 0, overdue: 0,
        open_entry_count: 0, max_days_overdue: 0, credit_limit: null, is_active: 1, ways: '',
        closure: closure ? JSON.stringify(closure) : null, ...figures,
      }
      // Columns and values are read from the same object, so they stay in step whatever order the
      // figures have. Each key must therefore be the name of a column.
      const names = Object.keys(customer)
      db.run(
        `INSERT INTO credit_customers (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})`,
        ...Object.values(customer),
      )
      // Customers with something overdue have had a reminder and a dunning letter, so their
      // threads begin with two lines. The test of blocking counts on that.
      if (customer.overdue) {
        addToThread(core, customer, { kind: 'notice', label: 'Betalingspåminnelse', delivery: 'delivered' }, ago(20))
        addToThread(core, customer, { kind: 'notice', label: 'Purring', delivery: 'delivered' }, ago(9))
      }
    }
  }
  const cafe = { company: 'solbakken', customer_no: '10020' }
  // Paired with `lines` by position, oldest first, and later than both reminders. A line without a
  // time here would be dated now, as `addToThread` does by default.
  const overdue = [ago(8), ago(7), ago(5), ago(4)]
  // The promise is noted seven days ago and fell due two days ago, while the amount is still
  // overdue. This is the broken promise that the case `k-maken` mentions.
  const lines = [
    { kind: 'reply', from_email: email('Vilde') },
    { kind: 'promise', amount: '18 450', due_date: ago(2).slice(0, 10) },
    { kind: 'bounce', recipient: 'regnskap@kafemaken.example' },
    { kind: 'agreement', total_amount: '18 450', installment_count: 3 },
  ]
  lines.forEach((line, index) => addToThread(core, cafe, line, overdue[index]))

  addCases(core, email('Hanne'))
  // The smaller example has the customers and cases but no channel about them.
  if (size === 'full') for (const [company, messages] of Object.entries(MESSAGES)) writeChannel(core, email, company, messages)
}

function addCases({ db }: Core, hanne: string): void {
  // `about` is laid over defaults, so signals, evidence, confidence and packages are there even
  // when a case names none. Leaving out `decided` makes the case pending.
  const add = (company: string, id: string, no: string, action: string, about: object, decided: Record<string, string> = {}) => {
    const { status = 'pending', note = null, error = null } = decided
    // A case has a decider only when it has a note: `k-barnehage` was superseded without one, so
    // `decided_by` is null. The customer's history goes with pending cases, and the others get an
    // empty list.
    db.run(
      `INSERT INTO credit_cases (id, company, customer_no, action, status, about, context, decided_by, decision_note, error)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      company,
      no,
      action,
      status,
      JSON.stringify({ signals: [], evidence: [], confidence: 0, packages_30d: 0, ...about }),
      JSON.stringify(status === 'pending' ? ['Handlet første gang for fire år siden.', 'Betalte til rett tid fram til i fjor høst.'] : []),
      note && hanne,
      note,
      error,
    )
  }
  // The order of these calls is the order of the queue, as it is sorted by `rowid`. Pending in
  // solbakken are `k-maken`, `k-fjellstua` and `k-moa`, in that order.
  add('solbakken', 'k-maken', '10020', 'STENG', {
    reason: 'Tre fakturaer er forfalt, og to purringer har ikke hjulpet.',
    evidence: ['18 450 kr er forfalt, det eldste for 34 dager siden.', 'Løftet om å betale ble ikke holdt.', 'Posten til regnskapet deres kom i retur.', 'Kunden bestiller fortsatt hver dag.'],
    confidence: 87,
    packages_30d: 22,
  })
  // This action isn't STENG, so approving it leaves the credit open, and `block_anyway` is what
  // blocks. The customer owes 25 100 with a limit of 25 000, hence the 100 kr.
  add('solbakken', 'k-fjellstua', '10021', 'FØLG_OPP', {
    reason: 'Kunden har så vidt passert kredittgrensen sin.',
    evidence: ['Utestående er 100 kr over grensen.'],
    confidence: 64,
    packages_30d: 12,
  })
  // Its customer is `silent`, so approving this case ends in `exec_failed`. A test depends on it.
  add('solbakken', 'k-moa', '10027', 'STENG', {
    reason: 'Kunden svarer ikke på purringer.', evidence: ['19 300 kr er forfalt.'], confidence: 78,
  })
  // Executed, so the customer has `credit_denied` set in the figures above. The two must agree.
  add('solbakken', 'k-grillbar', '10025', 'STENG', { reason: 'Overført til inkasso uten respons.', signals: ['I_INKASSO'], confidence: 95 }, {
    status: 'executed', note: 'Overført inkasso uten respons',
  })
  // The block failed, so this customer is not blocked and still has the scheduled closure. The
  // error is the same text that the decide route stores.
  add('solbakken', 'k-brosundet', '10023', 'STENG', { reason: 'Alt de skylder er forfalt.', confidence: 81 }, {
    status: 'exec_failed', note: 'Gjentatt mislighold', error: 'Visma svarte ikke innen 30 sekunder.',
  })
  add('solbakken', 'k-barnehage', '10024', 'FØLG_OPP', { reason: 'En faktura forfaller snart.' }, { status: 'superseded' })
  // 212 400 against a limit of 150 000 is 41.6 % over, rounded to 42 in the evidence and in the
  // channel.
  add('fjordfrakt', 'k-sundet', '10020', 'STENG', {
    reason: 'Kunden er over grensen, og fakturaene forfaller raskere enn de betales.',
    evidence: ['96 750 kr er forfalt.', 'Utestående er 42 % over grensen.'],
    signals: ['I_INKASSO'],
    confidence: 91,
    packages_30d: 48,
  })
}

/**
 * The page at `/kredittkontroll` reads `case` and `client` from the query, so the names must match
 * it.
 */
const caseLink = (company: string, id: string) => `${ENVIRONMENTS.stage}/kredittkontroll?case=${id}&client=${company}`
const customerLink = (company: string, no: string) => `${ENVIRONMENTS.stage}/kredittkontroll?doc=${no}&client=${company}`

const alert = (...lines: string[]) => lines.join('\n')

/**
 * Written oldest first, as `writeChannel` dates them in this order. Links lead to pending cases as
 * well as to ones that are executed, failed or superseded.
 */
const MESSAGES: Readonly<Record<string, readonly string[]>> = {
  solbakken: [
    `Giske Grillbar er avgjort.\nAvgjør i Zelto:\n${caseLink('solbakken', 'k-grillbar')}`,
    `Sperringen av Brosundet gikk ikke gjennom.\nAvgjør i Zelto:\n${caseLink('solbakken', 'k-brosundet')}`,
    `Denne gjelder ikke lenger.\nAvgjør i Zelto:\n${caseLink('solbakken', 'k-barnehage')}`,
    alert('⚪ Ny kunde uten kredittgrense', 'Sunnmøre Barnehage (10024)', 'Kunden har handlet i en måned og mangler en grense.', 'Selskap: solbakken'),
    alert('🟢 Betalt', 'Havblikk Pensjonat (10026)', 'En gammel faktura er delvis betalt.', 'Selskap: solbakken'),
    alert('🔴 Kreditten er sperret', 'Giske Grillbar (10025)', 'Kunden ble sperret etter inkasso.', '• 15 720 kr er forfalt', '• 71 dager siden eldste forfall', 'Selskap: solbakken'),
    alert('🚨 Kredittregel utløst', 'Brosundet Selskapslokaler (10023)', 'Regel: Alt utestående er forfalt', 'Kunden har fått to purringer.', '• 41 900 kr er forfalt', '• Over grensen på 40 000 kr', 'NB: Kunden har fått varsel om stenging.', 'Selskap: solbakken'),
    alert('🟡 Over kredittgrensen', 'Fjellstua (10021)', 'Utestående passerte grensen i natt.', '• 25 100 kr av 25 000 kr', 'Selskap: solbakken'),
    alert('🟡 Forfalte fakturaer', 'Hotell Utsikten (10022)', 'Betaler vanligvis hver måned.', '• 12 300 kr er forfalt', 'NB: Kunden er unntatt fra automatisk sperring.', 'Selskap: solbakken'),
    `Fjellstua er så vidt over grensen.\nAvgjør i Zelto:\n${caseLink('solbakken', 'k-fjellstua')}`,
    `${alert('🔔 Kredittregel utløst', 'Kafé Måken (10020)', 'Regel: Forfalt i mer enn 30 dager', 'Tre fakturaer er forfalt, og to purringer har ikke hjulpet.', '• 18 450 kr er forfalt', '• 34 dager siden eldste forfall', '• Løfte om betaling ble ikke holdt', 'NB: Kunden bestiller fortsatt hver dag.')}\n${customerLink('solbakken', '10020')}`,
    `Kafé Måken bør ikke få mer på kreditt.\nAvgjør i Zelto:\n${caseLink('solbakken', 'k-maken')}`,
  ],
  fjordfrakt: [
    alert('🔴 Kreditten er sperret', 'Møbelhuset Vest (10022)', 'Kunden ble sperret i forrige uke.', '• 74 300 kr er forfalt', 'Selskap: fjordfrakt'),
    alert('🟢 Alt er betalt til rett tid', 'Solbakken Bakeri (10021)', 'Ingen forfalte fakturaer.', 'Selskap: fjordfrakt'),
    `Sundet Bilverksted bør sperres.\nAvgjør i Zelto:\n${caseLink('fjordfrakt', 'k-sundet')}`,
    // This link leaves it to the conversation which company is meant.
    `${alert('🚨 Langt over kredittgrensen', 'Sundet Bilverksted (10020)', 'Utestående er 42 % over grensen.', '• 96 750 kr er forfalt', '• 63 dager siden eldste forfall')}\n${ENVIRONMENTS.stage}/kredittkontroll?doc=10020`,
  ],
}

/** Both companies have a channel of this name, read to its end by everybody. */
function writeChannel(core: Core, email: Example['email'], company: string, messages: readonly string[]): void {
  const { clock, conversations, db } = core
  // Leaves a company alone if it already has the channel, so its messages aren't posted twice.
  if (db.get(`SELECT 1 FROM conversations WHERE title = 'Kreditt' AND company = ?`, company)) return
  const members = company === 'solbakken' ? ['Hanne', 'Marte', 'Emil'] : ['Marte', 'Tariq']
  const { id } = conversations.create(email('Ingrid'), {
    company, kind: 'channel', title: 'Kreditt', topic: 'Kunder som ikke betaler', members: members.map(email),
  })
  conversations.addMembers(conversations.find(id)!, [ASSISTANT_EMAIL])
  // Makes the assistant an ordinary member, whatever role it was added with.
  db.run(`UPDATE members SET role = 'member' WHERE conversation_id = ? AND email = ?`, id, ASSISTANT_EMAIL)
  messages.forEach((body, index) => {
    const { message_seq: seq } = core.messages.post(ASSISTANT_EMAIL, company, id, { body })
    // Five hours apart, the last one 35 hours ago. With twelve messages the first is 90 hours old;
    // with four it is 50.
    const hours = 30 + (messages.length - index) * 5
    // Posting gives no way here to choose a time, so the message is dated back afterwards, found
    // by the `seq` that posting returned.
    db.run('UPDATE messages SET created_at = ? WHERE conversation_id = ? AND seq = ?', clock.iso(clock.now() - hours * 3_600_000), id, seq)
  })
  // Takes the number of messages as the last `seq`, which holds as long as numbering starts at 1
  // and nothing else is posted in the channel.
  db.run('UPDATE members SET last_read_seq = ? WHERE conversation_id = ?', messages.length, id)
}
