import { expect, test } from 'vitest'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { ZeltoHttpError } from '../api/client.ts'
import { creditAlertCustomerLink, parseCreditAlert, parseCreditCaseLink, parseCreditCustomerLink } from './alerts.ts'
import { creditDecisionGroups } from './cases.ts'
import {
  closureChannelsText, closureStatusText, creditAlertBlocks, creditSwitch, groupThousands, isCreditDenied, kronerText,
  norwegianDate, readLimit,
} from './customers.ts'
import { closureErrorText, creditDecisionErrorText, creditLimitErrorText } from './failures.ts'
import { creditThreadLines, creditThreadMore, creditThreadNotice } from './thread.ts'

const BASE = ENVIRONMENTS.stage
const PAGE = `${BASE}/kredittkontroll`

test.each([
  ['1500', 1500],
  ['1 500,5', 1500.5],
  ['1\u00A0500,5', 1500.5],
  ['1500.5', 1500.5],
  ['250.000', 250_000],
  ['1.250.000,50', 1_250_000.5],
  ['1.500', 1500],
  ['1500.555', 1500.555],
  ['0.500', 0.5],
  ['0', 0],
  ['-1', null],
  ['ti tusen', null],
  ['1e3', null],
  ['1,5,0', null],
  [' ', null],
])('an amount written as %j means %j', (written, amount) => expect(readLimit(written)).toBe(amount))

test.each([
  ['?case=k-1&client=solbakken', { caseId: 'k-1', company: 'solbakken' }],
  ['?case=k-1&doc=10020&company=a', { caseId: 'k-1', company: 'a' }],
  ['?doc=10020', { customerNo: '10020', company: null }],
  ['?doc=-17&client=a', { customerNo: '-17', company: 'a' }],
  ['?doc=1234567890123', null],
  ['?doc=10a', null],
  ['?case=..', null],
  ['?case=&doc=10020', null],
  ['/mer?doc=10020', null],
])('a link that ends in %s leads to %j', (end, found) => {
  const link = parseCreditCaseLink(PAGE + end, BASE) ?? parseCreditCustomerLink(PAGE + end, BASE)
  if (found) expect(link).toMatchObject(found)
  else expect(link).toBeNull()
})

test.each([
  PAGE.replace('https', 'http'),
  PAGE.replace('//', '//kari@'),
  PAGE.replace(BASE, ENVIRONMENTS.prod),
])('%s isn\'t ours', page => {
  expect(parseCreditCustomerLink(`${page}?doc=1`, BASE)).toBeNull()
  expect(parseCreditCaseLink(`${page}?case=1`, BASE)).toBeNull()
})

test('an alert is taken apart line by line', () => {
  const text = [
    '🚨 Kredittregel utløst', '', 'Kafé Måken (10020) ', 'Regel: Forfalt', 'Ring dem.', '• 18 450 kr', 'Etterpå',
    'NB: En', 'nb. To', 'Selskap: a', 'selskap: solbakken', '', '',
  ].join('\r\n')
  expect(parseCreditAlert(text)).toEqual({
    tone: 'escalate',
    title: 'Kredittregel utløst',
    subject: 'Kafé Måken (10020)',
    paragraphs: ['Regel: Forfalt', 'Ring dem.', 'Etterpå'],
    evidence: ['18 450 kr'],
    caveat: 'NB: En\nnb. To',
    footer: 'selskap: solbakken',
  })
  expect(creditAlertCustomerLink(text, `${BASE}/`)).toMatchObject({ customerNo: '10020', company: 'solbakken' })
  expect(parseCreditAlert('⚪️ Hei\n• a\nb')).toMatchObject({ title: 'Hei', subject: null, paragraphs: ['b'] })
  expect(['🔔', '⚪️ ', '\n🔔 Hei', 'Hei 🔔', ''].map(parseCreditAlert)).toEqual([null, null, null, null, null])
  expect(parseCreditAlert(`🔔 Lang\n${'linje\n'.repeat(10_000)}`)?.paragraphs).toHaveLength(9_999)
})

test('a card shows the figures of today, and offers what isn\'t so', () => {
  const alert = parseCreditAlert('🔔 Kredittregel utløst\nKafé Måken (10020)\nRegel: Over grensen\nSelskap: solbakken')!
  const link = { url: PAGE, customerNo: '10020', company: null }
  expect(creditAlertBlocks(alert, link)).toEqual([{
    type: 'heading', eyebrow: 'Kredittvarsel', title: 'Kafé Måken', subtitle: 'Over grensen',
    meta: 'Kunde 10020 · solbakken', tone: 'warn',
  }])
  const customer = { outstanding: 25_100, overdue: 0, credit_limit: 25_000, limit_utilization_pct: 100.4, dnb_rating: 'A' }
  const [heading, figures] = creditAlertBlocks(alert, link, customer)
  expect(heading).toMatchObject({ badge: 'Kreditt åpen nå', badgeTone: 'ok', meta: 'Kunde 10020 · D&B A · solbakken' })
  expect(figures!.items).toEqual([
    { label: 'Utestående', value: '25 100 kr' },
    { label: 'Forfalt', value: '0 kr' },
    { label: 'Grense', value: '25 000 kr', hint: '100 % brukt', tone: 'bad' },
  ])
  const warned = { closure: { status: 'scheduled', deadline: '2027-01-12T00:00:00Z' }, credit_limit: null }
  expect(creditAlertBlocks(alert, link, warned)[0].badge).toBe('Stenging varslet · frist 12.01.2027')
  expect([true, 1, '1', 0].map(denied => isCreditDenied({ credit_denied: denied }))).toEqual([true, true, false, false])
  expect(creditSwitch({ credit_denied: 1, brreg_live: { active: false } }, '/x')).toMatchObject({
    path: '/x/unblock', onConflict: { title: 'Åpne likevel — overstyr Brønnøysund', body: { force: true } },
  })
  expect(creditSwitch({}, '/x')).toMatchObject({ path: '/x/block', title: 'Sperr kreditten' })
})

test('nothing that closes somebody\'s credit is offered first', () => {
  expect(creditDecisionGroups('STENG')).toEqual({ safe: ['reject', 'skip'], risky: ['approve'], lead: null })
  expect(creditDecisionGroups('FØLG_OPP')).toEqual({ safe: ['approve', 'skip'], risky: ['block_anyway'], lead: 'approve' })
})

test('what has gone between company and customer reads as lines', () => {
  const at = '2027-01-12T12:00:00Z'
  const items = [
    { at, kind: 'notice', label: 'Purring', delivery: 'bounced' },
    { at, kind: 'reply', from_email: null },
    { at, kind: 'promise', amount: 500 },
    { at, kind: 'closure', deadline: '2027-01-14', status: 'paid' },
    { at: 'x', kind: 'annet' },
  ]
  expect(creditThreadLines({ items }, 9)).toEqual([
    '12.01 Brev: Purring (spratt)', '12.01 Svar fra', '12.01 Løfte: 500 kr innen —',
    '12.01 Stenging: frist 2027-01-14 · paid', ' annet',
  ])
  expect(creditThreadLines({ items }, -1)).toEqual([])
  expect(creditThreadMore({ total: 50 }, 5)).toBe('45 til')
  expect(creditThreadNotice({ items, inbox: { ready: false, detail: 'Ikke koblet til' } })).toBe('Ikke koblet til')
  expect(creditThreadNotice({ items: [] })).toBe('Ingenting har gått mellom oss og denne kunden ennå.')
})

test('texts', () => {
  expect([kronerText(null), kronerText(1234567.6), groupThousands('x'), groupThousands(-0.2)]).toEqual(['—', '1 234 568 kr', '0', '0'])
  expect([norwegianDate('2027-01-12'), norwegianDate('snart'), norwegianDate(null)]).toEqual(['12.01.2027', 'snart', ''])
  expect(closureStatusText({ status: 'paid', label: ' I tide ' })).toBe('Betalt innen fristen · I tide')
  expect(closureChannelsText({ channels: ['email', 'sms', 'brev'] })).toBe('e-post, SMS og brev')
  const conflict = new ZeltoHttpError(409, 'Conflict', { detail: 'Nei', error: '' })
  expect([closureErrorText(conflict), creditLimitErrorText(conflict), creditDecisionErrorText(conflict)]).toEqual([
    'Kunden er alt sperret, unntatt, eller har en varslet stenging.', 'Nei', 'Noen andre har allerede avgjort denne.',
  ])
})
