/*
 * Drives the bank store through a signed-in chat against a test workspace, and checks the wording
 * and sums of the bank formats. The approval tests delay, cut or refuse requests, and move the
 * person to another payment, company or account meanwhile. They then compare three things: what
 * was posted, what the workspace's database holds, and what the store or the notices tell the
 * person. Faults are added just before the call they should hit, so their order against the
 * store's calls matters.
 */
import { expect, test } from 'vitest'
import type { BankSummary } from '../api/bank.ts'
import { createWire, INGRID, JONAS } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createBankStore, hasBank, payPlace } from './bankStore.ts'
import {
  accountLabel, bookedBalancesByCurrency, entryCounterparty, entryDirection, fetchedAgoText,
} from './formats.ts'

const office = withWorkspace()

async function openBank() {
  const wire = createWire(office.workspace, INGRID)
  const sent: { query: string; body: any }[] = []
  const chat = await office.signIn(INGRID, {
    fetch: (url, init) => {
      // Recorded before the request is passed on, so a try that a fault cuts or refuses still
      // counts. That makes sent the number of tries, while approvalsAtBank counts what arrived.
      if (init.method === 'POST' && url.includes('/approve')) sent.push({ query: new URL(url).search, body: JSON.parse(String(init.body)) })
      return wire.fetch(url, init)
    },
  })
  await eventually(() => expect(chat.getState().companies.length).toBeGreaterThan(0))
  await chat.getState().selectCompany('solbakken')
  const notices = createNoticeStore()
  // Time is real here, but each wait asked of this clock is cut to 5 ms, so looking again after a
  // lost answer doesn't hold up the test.
  const store = createBankStore(chat, {
    notices,
    clock: { now: Date.now, setTimeout: run => setTimeout(run, 5), clearTimeout: timer => clearTimeout(timer as never) },
  })
  const told = () => notices.getState().notices.map(({ text }) => text)
  return { bank: store.getState, chat, notices, sent, store, told, wire }
}

/**
 * The fault is used up by one request, so a later call to the same path is answered at normal
 * speed.
 */
const slowly = (path: string, more: object = {}) => office.workspace.faults.add({ path, delay: 80, times: 1, ...more })
const approvalsAtBank = () => office.workspace.core.db.all('SELECT * FROM payment_approvals').length
const UNCLEAR = 'Vi fikk ikke svar. Banken kan ha fått godkjenningen, så se på betalingen før du trykker igjen.'
const SENT = 'Sendt til banken. Fullfør signeringen hvis banken ber om det.'

test('a payment keeps its company, whatever the other one answers', async () => {
  const { bank, chat, sent } = await openBank()
  // Both companies have a payment of this name.
  office.workspace.core.db.run(`UPDATE payments SET payment_id = 'kaffe' WHERE payment_id = 'dekk'`)
  // Solbakken's summary is still on its way when the other company's payment opens. Opening it
  // resets the store and moves the summary's turn on, so the late answer is dropped: summary stays
  // null and loading false.
  slowly('/summary')
  const summary = bank().refresh({ company: 'solbakken' })
  await bank().openPayment('kaffe', { company: 'fjordfrakt' })
  await Promise.all([summary, bank().approve('kaffe')])
  expect(sent).toEqual([{ query: '?company=fjordfrakt', body: { company: 'fjordfrakt', payment_ids: ['kaffe'] } }])
  expect(bank()).toMatchObject({ company: 'fjordfrakt', summary: null, loading: false, approval: { status: 'Venter på signering' } })
  // The approval's result starts a quiet reload of the payment that approve doesn't wait for,
  // hence the repeated look.
  await eventually(() => expect(bank().payment).toMatchObject({ to_name: 'Dekkhuset', status: 'PDNG' }))
  // The chat's company is passed with known as false, yet the result is true: what the store
  // learned of the payment's own company goes first. The chat itself has not moved.
  expect([hasBank(bank(), 'solbakken', false), chat.getState().company]).toEqual([true, 'solbakken'])
  bank().closePayment()
  // Without a company, refresh stays with the one in the store, which closePayment leaves alone.
  await bank().refresh()
  expect(bank()).toMatchObject({ company: 'fjordfrakt', summary: { connection: { connected: false } } })
})

test('a payment whose approval got no answer tells by itself whether the bank has it', async () => {
  const { bank, sent, wire } = await openBank()
  await bank().openPayment('kaffe', { company: 'solbakken' })
  // The cut loses the answer, not the request: the approval does reach the workspace, which is why
  // looking at the payment can end in SENT.
  office.workspace.faults.add({ path: '/approve', cut: true, times: 1 })
  // Nor does the first question get through.
  office.workspace.faults.add({ path: '/payments/kaffe', status: 503, times: 1 })
  await bank().approve('kaffe')
  expect(bank()).toMatchObject({ approving: null, approval: null, notice: { text: SENT, tone: 'info' } })
  await bank().approve('kaffe')
  expect(bank().approval?.sca?.url).toContain('/bank/signering/')
  // Two presses sent two requests, but the bank holds one approval. The second press got the
  // signing link that the first lost.
  expect([sent.length, approvalsAtBank()]).toEqual([2, 1])

  // This one never arrived, and the next press looks once more before it sends.
  await bank().openPayment('strom-april')
  office.workspace.faults.add({ path: '/approve', status: 502, body: '<html>Bad gateway</html>', times: 1 })
  await bank().approve('strom-april')
  expect(bank().notice).toEqual({ text: UNCLEAR, tone: 'error' })
  // Emptied so that the first two calls seen below belong to the next press: the payment is read,
  // and only then is the approval posted.
  wire.calls.length = 0
  await bank().approve('strom-april')
  expect(wire.calls.slice(0, 2).map(call => call.split('/').at(-1))).toEqual(['strom-april', 'approve'])
  // One row from kaffe and one from this press. The try answered with 502 left none.
  expect(approvalsAtBank()).toBe(2)
})

test('a payment that was being processed already may have been approved, and says so', async () => {
  const { bank, sent } = await openBank()
  const { core } = office.workspace
  // The payment stands at PDNG before anybody presses. Reading PDNG afterwards therefore proves
  // nothing about the approval, and the notice has to stay in doubt.
  core.db.run(`UPDATE payments SET status = 'PDNG' WHERE payment_id = 'strom-april'`)
  await bank().openPayment('strom-april', { company: 'solbakken' })
  core.clock.advance(1000)
  office.workspace.faults.add({ path: '/approve', cut: true, times: 1 })
  await bank().approve('strom-april')
  expect([bank().payment?.status, bank().notice]).toEqual(['PDNG', { text: UNCLEAR, tone: 'error' }])
  expect(sent).toHaveLength(1)
})

test('an approval that arrives late is not sent again, whatever the person has opened since', async () => {
  const { bank, chat, sent } = await openBank()
  await bank().openPayment('strom-april', { company: 'solbakken' })
  const before = bank().payment!.status
  office.workspace.faults.add({ path: '/approve', status: 502, times: 1 })
  await bank().approve('strom-april')
  // Stands in for an approval that got through after all, once the store had given up looking.
  office.workspace.core.db.run(`UPDATE payments SET status = 'ACSP' WHERE payment_id = 'strom-april'`)
  const session = chat.getState().session!
  // Going to another account and back clears what the store shows. The doubt about the earlier try
  // has to outlive that, or the next press would send again.
  await chat.getState().adoptSession({ ...session, me: JONAS })
  await chat.getState().adoptSession(session)
  await bank().openPayment('strom-april', { company: 'solbakken' })
  // The reopened payment already says ACSP, so comparing with it would show no change. The store
  // must go by what was seen before the first try, which was another status.
  expect([before, bank().payment!.status]).toEqual([expect.not.stringMatching('ACSP'), 'ACSP'])
  await bank().approve('strom-april')
  expect(bank().notice).toEqual({ text: SENT, tone: 'info' })
  expect(sent).toHaveLength(1)
})

test('an approval that still looks for the one before is never sent by another account', async () => {
  const { bank, chat, sent } = await openBank()
  await bank().openPayment('strom-april', { company: 'solbakken' })
  office.workspace.faults.add({ path: '/approve', status: 502, times: 1 })
  await bank().approve('strom-april')
  expect(sent).toHaveLength(1)
  // Holds the second press at its look at the payment, so the account changes before the store
  // decides whether to send.
  slowly('/payments/strom-april')
  const approving = bank().approve('strom-april')
  await chat.getState().adoptSession({ ...chat.getState().session!, me: JONAS })
  await approving
  // Whatever would be sent is on its way by now.
  await new Promise(done => void setTimeout(done, 150))
  expect(sent).toHaveLength(1)
  expect(bank()).toMatchObject({ paymentId: null, approving: null, notice: null })
})

test('an approval is not sent again while its answer is on its way, though the account was left and opened again', async () => {
  const { bank, chat, sent, wire } = await openBank()
  const session = chat.getState().session!
  await bank().openPayment('kaffe', { company: 'solbakken' })
  const answer = await wire.hold('/approve', () => bank().approve('kaffe'))
  await chat.getState().adoptSession({ ...session, me: JONAS })
  await chat.getState().adoptSession(session)
  await bank().openPayment('kaffe', { company: 'solbakken' })
  // The account change cleared approving, so that no longer stops this press. It joins the order
  // still under way for the same account, company and payment, and both end with one answer.
  const again = bank().approve('kaffe')
  await answer()
  await again
  expect(sent).toHaveLength(1)
  expect(bank()).toMatchObject({ approving: null, approval: { status: 'Venter på signering' }, notice: { text: SENT } })
})

test('one approval at a time, and its result finds the person', async () => {
  const { bank, chat, notices, sent, told } = await openBank()
  await bank().openPayment('kaffe', { company: 'solbakken' })
  slowly('/approve')
  // The first call sets approving before it waits for anything, so the second one returns at once
  // without sending.
  const approving = [bank().approve('kaffe'), bank().approve('kaffe')]
  bank().closePayment()
  await bank().openPayment('strom-april')
  await Promise.all(approving)
  expect(sent).toHaveLength(1)
  // The result of kaffe must not touch the payment now open, so it goes to the notices instead,
  // with the payee and amount to tell it by.
  expect(bank()).toMatchObject({ paymentId: 'strom-april', approval: null, notice: null, approving: null })
  expect(told()).toEqual([`Kaffebrenneriet Nord, 7 272,60 NOK: ${SENT}`])

  // With nothing in the way, the payment comes back with what became of it, and that is told once.
  const leave = notices.getState().watch(payPlace('solbakken'))
  slowly('/approve')
  const second = bank().approve('strom-april')
  bank().closePayment()
  await second
  expect(bank()).toMatchObject({ paymentId: 'strom-april', approval: { status: 'Venter på signering' }, notice: { text: SENT } })
  expect(told()).toHaveLength(1)
  leave()

  // Another company is on the screen by then, and stays there.
  await bank().openPayment('egg-uke-1')
  slowly('/approve')
  const third = bank().approve('egg-uke-1')
  // Changing the company resets the store but leaves approving set. The result finds another
  // company there and becomes a notice, without opening the payment over it.
  await chat.getState().selectCompany('fjordfrakt')
  await bank().refresh({ company: 'fjordfrakt' })
  await third
  expect(bank()).toMatchObject({ company: 'fjordfrakt', paymentId: null, approving: null })
  expect(told().at(-1)).toContain('Nedre Gard Egg')

  // What was told of one try is gone with the next.
  await bank().openPayment('internett', { company: 'solbakken' })
  // An error doesn't reopen the payment, even with nothing in the way. It is told under the
  // payment's own place, which the next approve dismisses before it sends.
  office.workspace.faults.add({ path: '/approve', delay: 30, status: 403, body: {}, times: 1 })
  const refused = bank().approve('internett')
  bank().closePayment()
  await refused
  const isTold = () => told().some(text => text.startsWith('Fjordnett'))
  expect(isTold()).toBe(true)
  await bank().openPayment('internett', { company: 'solbakken' })
  await bank().approve('internett')
  expect(isTold()).toBe(false)
})

test('a payment that came back by itself says so until somebody opens one', async () => {
  const { bank } = await openBank()
  await bank().openPayment('kaffe', { company: 'solbakken' })
  slowly('/approve')
  const approving = bank().approve('kaffe')
  bank().closePayment()
  await approving
  expect(bank()).toMatchObject({ paymentId: 'kaffe', cameBack: true })
  // Opening a payment without quiet clears cameBack. The approval after it finds its payment open
  // and keeps the flag as it is.
  await bank().openPayment('strom-april')
  await bank().approve('strom-april')
  expect(bank()).toMatchObject({ paymentId: 'strom-april', cameBack: false })
})

test('a payment whose id is a number is the one that a link names, and goes to the bank once', async () => {
  const { bank, sent } = await openBank()
  const answers: Readonly<Record<string, unknown>> = {
    '/payments/123': { payment: { payment_id: 123, to_name: 'Dekkhuset', status: 'RCVD' } },
    '/payments/approvals/7': { id: 7, status: 'Signert' },
    '/approve': { id: 7, status: 'Venter på signering' },
    '/summary': {
      connection: { configured: true },
      accounts: [{ ztl_account_id: 9 }],
      payments: [{ payment_id: 123, status: 'RCVD' }],
    },
  }
  for (const [path, body] of Object.entries(answers)) {
    // These faults have no limit on how often they answer. Only the approval is delayed, so that
    // it is still under way when the payment is opened again.
    office.workspace.faults.add({ path, status: 200, body, ...(path === '/approve' && { delay: 80 }) })
  }
  await bank().refresh({ company: 'solbakken' })
  expect([bank().summary?.accounts.length, bank().summary?.payments.length]).toEqual([1, 1])
  await bank().openPayment('123')
  const approving = bank().approve('123')
  // The summary gives the number 123 where the link gave '123'. Both become the same string in the
  // store, so approving still matches and the second press is ignored.
  await bank().openPayment(bank().summary!.payments[0]!.payment_id)
  expect(bank()).toMatchObject({ paymentId: '123', approving: { paymentId: '123' } })
  await Promise.all([approving, bank().approve('123')])
  // The bank gets the id as the server wrote it, a number, although approve was called with a
  // string.
  expect(sent.map(({ body }) => body.payment_ids)).toEqual([[123]])
  await bank().refreshApproval()
  expect(bank().approval).toEqual({ id: 7, status: 'Signert' })
})

test('balances follow what the bank does, and stay when nobody answers', async () => {
  const { bank } = await openBank()
  await bank().refresh({ company: 'solbakken' })
  const before = bank().summary!
  await bank().refresh()
  // The same object, not just an equal one: a refresh that brings nothing new must not make
  // anybody draw again.
  expect(bank().summary).toBe(before)

  await bank().openPayment('internett')
  await bank().approve('internett')
  await eventually(() => expect(bank().payment?.status).toBe('ACSP'))
  office.workspace.core.clock.advance(30_000)
  await bank().refreshApproval()
  expect(bank()).toMatchObject({ payment: { status: 'ACSC' }, approval: { status: 'Signert' }, notice: null })
  const booked = (summary: BankSummary) => Number(summary.accounts[0]!.balance_booked)
  // The reloaded payment has another status than in the list, which starts a quiet refresh of the
  // summary. Nobody waits for that one, so the balance is looked at until it has fallen by the
  // amount paid.
  await eventually(() => expect(booked(before) - booked(bank().summary!)).toBeCloseTo(1496.25))

  const now = bank().summary
  // An answer of 200 with an empty body counts as a failure too. The old summary stays in both
  // cases, but only the 503 brings a text of its own; the other gets the store's.
  for (const fault of [{ status: 503 }, { status: 200, body: {} }]) {
    office.workspace.faults.add({ path: '/summary', times: 1, ...fault })
    await bank().refresh()
    expect(bank().summary).toBe(now)
    expect(bank().error).toBe(fault.status === 503 ? 'Bestilt feil.' : 'Kunne ikke hente banken. Prøv igjen.')
  }
})

// Ages are rounded down: 90 minutes is 1 t. A time slightly ahead of now counts as just fetched,
// and 8 days before 10 January is shown as a date.
test.each([
  [null, 'aldri hentet'], ['x', 'aldri hentet'], [1, 'nå nettopp'], [-5, 'nå nettopp'], [59, 'for 59 min siden'],
  [90, 'for 1 t siden'], [24 * 60, 'for 1 d siden'], [8 * 24 * 60, '2. jan.'],
])('%s minutes old: %s', (age, text) => {
  const now = new Date('2026-01-10T12:00:00Z')
  const time = typeof age === 'number' ? new Date(now.getTime() - age * 60_000).toISOString() : age
  expect(fetchedAgoText(time, now)).toBe(text)
})

test('accounts and entries are named as well as they can be', () => {
  // Spaces are dropped before the last four digits are taken, so '1234 56 78901' ends in 8901.
  // '123' is too short to show, and with no name either only "Konto" is left.
  expect([
    accountLabel({ ztl_account_id: 'a', name: 'Drift', iban: 'NO 12 3456' }),
    accountLabel({ ztl_account_id: 'a', bban: '123' }),
    accountLabel({ ztl_account_id: 'a', bban: '1234 56 78901' }),
  ]).toEqual(['Drift · •••• 3456', 'Konto', '•••• 8901'])
  const names = { debtor_name: 'Fra', creditor_name: 'Til' }
  // The sign of the amount goes before entry_type, so -1 marked as credit is still out. Money in
  // names the debtor and money out the creditor; a blank name gives way to the purpose.
  expect([
    { ...names, signed_amount: '250' },
    { ...names, signed_amount: -1, entry_type: 'credit' },
    { ...names, entry_type: 'credit' },
    { creditor_name: ' ', purpose_text: 'Lønn' },
    {},
  ].map(entry => `${entryDirection(entry)} ${entryCounterparty(entry)}`)).toEqual([
    'in Fra', 'out Til', 'in Fra', 'unknown Lønn', 'unknown Ukjent motpart',
  ])
  const account = (currency: string, balance_booked: string | number | null) => ({ ztl_account_id: currency, currency, balance_booked })
  // Currencies are joined whatever their case, and an unknown balance is passed over: null, 10.5
  // and 2 make 12.5. EUR has nothing but null and stays null, not 0.
  const accounts = [account('nok', null), account('NOK', '10.5'), account('eur', null), account('NOK', 2)]
  const sums = { accounts, entries: [], payments: [] }
  expect(bookedBalancesByCurrency(sums)).toEqual([{ currency: 'EUR', booked: null }, { currency: 'NOK', booked: 12.5 }])
  // Totals from the server go before the sum of the accounts. The currency is trimmed and put in
  // capitals, and a row without one is left out.
  const totals = { balances_by_currency: [{ currency: ' sek ', booked: '7' }, { currency: null, booked: 1 }] }
  expect(bookedBalancesByCurrency({ ...sums, totals })).toEqual([{ currency: 'SEK', booked: 7 }])
})
