import { expect, test } from 'vitest'
import { creditCustomerPath } from '../api/credit.ts'
import { createPostActions } from '../cards/postActions.ts'
import type { ChatWorld } from '../chat/chatStore.ts'
import { createWire, INGRID } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createCreditStore, FRESH_MS, stepPlace } from './creditStore.ts'
import { creditSwitch, isCreditDenied } from './customers.ts'

const office = withWorkspace()
const HANNE = 'hanne.dahl@solbakken.example'
const CAFE = ['solbakken', '10020'] as const
const KEY = CAFE.join(':')
const notice = { kind: 'notice', days: 2, hasSms: true, reason: 'Gjentatt mislighold' } as const
const DAY = 86_400_000

async function open(email = INGRID, world: ChatWorld = {}) {
  const chat = await office.signIn(email, world)
  const time = { now: Date.now() }
  const notices = createNoticeStore()
  const credit = createCreditStore(chat, { notices, now: () => time.now })
  return { chat, notices, time, credit, ...credit.getState(), shown: () => credit.getState().customers[KEY]! }
}

test('cards about one customer read once a minute, and never show another company\'s', async () => {
  const wire = createWire(office.workspace, INGRID)
  const { refreshCustomer, credit, time, shown } = await open(INGRID, { fetch: wire.fetch })
  await Promise.all([refreshCustomer(...CAFE), refreshCustomer(...CAFE), refreshCustomer('fjordfrakt', '10020')])
  await refreshCustomer(...CAFE)
  expect(wire.count('/customers/')).toBe(2)
  expect(shown()).toMatchObject({ state: 'ready', customer: { name: 'Kafé Måken' } })
  expect(credit.getState().customers['fjordfrakt:10020']!.customer!.name).toBe('Sundet Bilverksted')
  office.workspace.faults.add({ path: '/customers/', status: 503 })
  time.now += FRESH_MS
  await refreshCustomer(...CAFE)
  expect(shown().state).toBe('error')
})

test('a limit is read as it was meant, and a wrong one is never sent', async () => {
  const { act, loadCustomer, credit, shown } = await open()
  await loadCustomer(...CAFE)
  const save = (amount: string, reason = 'Avtalt') => act('s', ...CAFE, { kind: 'limit', amount, reason })
  expect(await save('250.000')).toBe(true)
  expect(shown()).toMatchObject({
    customer: { credit_limit: 250_000 }, receipt: expect.stringMatching(/^Kredittgrensen er oppdatert til 250.000 kr i Visma\.$/),
  })
  expect([await save('-1'), credit.getState().steps['s']!.error]).toEqual([false, 'Skriv en gyldig kredittgrense på 0 kr eller mer.'])
  expect([await save('1', ' '), credit.getState().steps['s']!.error]).toEqual([false, 'Velg eller skriv en begrunnelse.'])
  await loadCustomer(...CAFE)
  expect(shown()).toMatchObject({ customer: { credit_limit: 250_000 }, receipt: '' })

  // A colleague's new limit stays when somebody saves the old one without having typed it.
  const colleague = await open(HANNE)
  await colleague.act('s', ...CAFE, { kind: 'limit', amount: '90000,5', reason: 'Avtalt' })
  const untouched = { kind: 'limit', amount: '250000', isUntouched: true, reason: 'Avtalt' } as const
  expect(await act('s', ...CAFE, untouched)).toBe(true)
  expect(shown().customer!.credit_limit).toBe(90_000.5)
})

test('a limit that isn\'t saved is told by the customer\'s name to whoever has left the card', async () => {
  const { act, credit, loadCustomer, notices } = await open()
  await loadCustomer(...CAFE)
  const limit = { kind: 'limit', amount: '10', reason: 'Avtalt' } as const
  const told = () => notices.getState().notices.map(({ text }) => text)
  office.workspace.faults.add({ path: '/credit-limit', status: 403, body: {} })
  const leave = notices.getState().watch(stepPlace('a'))
  await act('a', ...CAFE, limit)
  expect([credit.getState().steps.a?.error, told()]).toEqual([expect.stringContaining('ikke tilgang'), []])
  leave()
  await act('a', ...CAFE, limit)
  expect(told()).toEqual(['Kafé Måken, ny kredittgrense: Du har ikke tilgang til å endre kredittgrensen.'])

  // Numbers are a company's own.
  credit.setState({ cases: { 'fjordfrakt:1': { answer: { case: { customer_no: '7', customer_name: 'Sild AS' } } as never } } })
  await act('b', 'solbakken', '7', limit)
  expect(told().at(-1)).toMatch(/^Kunde 7, /)
  office.workspace.faults.clear()
  await act('a', ...CAFE, limit)
  expect(told()).toEqual([expect.stringMatching(/^Kunde 7, /)])
})

test('a warning whose answer is lost is shown as sent, and settled on the morning after its deadline', async () => {
  const { act, loadCustomer, credit, shown } = await open()
  await loadCustomer(...CAFE)
  office.workspace.faults.add({ path: '/closure', cut: true, times: 1 })
  expect(await act('s', ...CAFE, notice)).toBe(true)
  expect(credit.getState().steps['s']).toEqual({ isBusy: false, error: undefined })
  expect(shown()).toMatchObject({
    state: 'ready', customer: { closure: { status: 'scheduled' } }, receipt: expect.stringMatching(/^Varselet er sendt \(e-post og SMS\)/),
  })
  expect(await act('s', ...CAFE, notice)).toBe(false)

  // Nobody can look either; whoever presses again reads what became of the first press.
  const lodge = ['solbakken', '10021'] as const
  await loadCustomer(...lodge)
  office.workspace.faults.add({ path: '/closure', cut: true, times: 1 })
  office.workspace.faults.add({ path: '/customers/', method: 'GET', status: 503 })
  expect(await act('l', ...lodge, notice)).toBe(false)
  office.workspace.faults.clear()
  expect([await act('l', ...lodge, notice), credit.getState().steps['l']!.error]).toEqual([true, undefined])
  expect(credit.getState().customers['solbakken:10021']!.receipt).toMatch(/^Varselet er sendt/)

  // Taken back in the same way. One that never got there is not called done.
  office.workspace.faults.add({ path: '/closure/cancel', status: 500, times: 1 })
  expect(await act('s', ...CAFE, { kind: 'cancel', reason: 'Avtalt' })).toBe(false)
  office.workspace.faults.add({ path: '/closure/cancel', cut: true, times: 1 })
  expect(await act('s', ...CAFE, { kind: 'cancel', reason: 'Avtalt' })).toBe(true)
  expect(await act('s', ...CAFE, notice)).toBe(true)

  // The sample's deadline is in three days, and it may be early in the morning now.
  office.workspace.core.clock.advance(5 * DAY)
  await loadCustomer(...CAFE)
  expect(shown().customer).toMatchObject({ overdue: 0, credit_denied: 0, closure: { status: 'paid' } })
  await loadCustomer('solbakken', '10023')
  expect(credit.getState().customers['solbakken:10023']!.customer).toMatchObject({ credit_denied: 1, closure: { status: 'executed' } })
})

test('a block whose answer is lost shows as what it came to', async () => {
  const { chat, loadCustomer, notices, switched, shown } = await open()
  await loadCustomer(...CAFE)
  const actions = createPostActions(chat, { notices })
  const block = creditSwitch(shown().customer!, creditCustomerPath(CAFE[1]))
  office.workspace.faults.add({ path: '/block', cut: true, times: 1 })
  let looked: Promise<void> | undefined
  const onUnanswered = () => void (looked = switched(...CAFE, ''))
  await actions.getState().submit('k', block, { company: CAFE[0], reason: 'Avtalt', onUnanswered })
  await looked
  expect(actions.getState().runs['k']).toMatchObject({ phase: 'failed' })
  expect(shown()).toMatchObject({ state: 'ready', customer: { credit_denied: 1 }, turn: 1 })
})

test('two decide one case: the second reads who was first', async () => {
  const [ingrid, hanne] = [await open(), await open(HANNE)]
  for (const { loadCase, loadCustomer } of [ingrid, hanne]) await Promise.all([loadCase('solbakken', 'k-maken'), loadCustomer(...CAFE)])
  const decide = ({ act }: typeof ingrid, decision: 'approve' | 'reject') =>
    act('s', ...CAFE, { kind: 'decide', caseId: 'k-maken', decision, reason: 'Gjentatt mislighold' })
  expect([await decide(hanne, 'approve'), await decide(ingrid, 'reject')]).toEqual([true, true])
  expect(ingrid.credit.getState()).toMatchObject({
    steps: { s: { error: 'Noen andre har allerede avgjort denne.' } },
    cases: { 'solbakken:k-maken': { answer: { case: { status: 'executed', decided_by: HANNE } } } },
  })
  // The alert about the same customer tells it too, and what was begun before is over.
  expect(isCreditDenied(ingrid.shown().customer!)).toBe(true)
  expect(ingrid.shown().turn).toBe(1)
})

test('a decision whose answer is lost is no failure', async () => {
  const { act, credit, loadCase, notices } = await open()
  await loadCase('solbakken', 'k-maken')
  office.workspace.faults.add({ path: '/decide', cut: true, times: 1 })
  expect(await act('s', ...CAFE, { kind: 'decide', caseId: 'k-maken', decision: 'reject', reason: 'Avtalt' })).toBe(true)
  expect([credit.getState().steps.s?.error, notices.getState().notices]).toEqual([undefined, []])
  expect(credit.getState().cases['solbakken:k-maken']).toMatchObject({ answer: { case: { decided_by: INGRID } } })
})

test('who may not see it reads so, and another account finds nothing', async () => {
  const emil = await open('emil.strand@solbakken.example')
  await Promise.all([emil.loadCustomer(...CAFE), emil.loadCase('solbakken', 'k-maken'), emil.loadThread(...CAFE)])
  expect(emil.credit.getState()).toMatchObject({
    customers: { [KEY]: { state: 'denied' } },
    cases: { 'solbakken:k-maken': { loadError: 'Du har ikke tilgang til denne kredittsaken.' } },
    threads: { [KEY]: { hasFailed: true } },
  })
  const late = emil.loadCustomer(...CAFE)
  await emil.chat.getState().adoptSession({ ...emil.chat.getState().session!, me: INGRID })
  await late
  await eventually(() => expect(emil.credit.getState().customers).toEqual({}))
})

test('a card is read anew for the next account, however short ago the last one saw it', async () => {
  const { chat, credit, refreshCase, refreshCustomer, shown } = await open()
  const look = () => Promise.all([refreshCustomer(...CAFE), refreshCase('solbakken', 'k-maken')])
  await look()
  await chat.getState().adoptSession({ ...chat.getState().session!, me: HANNE })
  expect(credit.getState().customers).toEqual({})
  await look()
  expect(shown()).toMatchObject({ state: 'ready' })
  expect(credit.getState().cases['solbakken:k-maken']).toHaveProperty('answer')
})
