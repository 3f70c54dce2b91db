// @vitest-environment happy-dom
import { describe, expect, test, vi } from 'vitest'
import type { MailMessage } from '../api/mail.ts'
import { htmlToText } from '../text/htmlText.ts'
import {
  hasUnfinishedAddress, nameWithAddress, parseAddressList, parseMailAddress, readTyped, replyRecipients, threadSenderLabel,
} from './addresses.ts'
import { mailFullDate, mailListDate, mailQuoteDate } from './dates.ts'
import { foldThreadMessages } from './folding.ts'
import { splitQuotedTail } from './quotedTail.ts'
import { forwardedMessageText, forwardSubject, quotedReplyText, replySubject } from './texts.ts'

describe('addresses', () => {
  test.each([
    ['"Kari Nordmann" <Kari@Firma.no> ', { name: 'Kari Nordmann', address: 'kari@firma.no' }],
    ['<kari@firma>', { name: null, address: 'kari@firma' }],
    ['Kari <ikke en adresse>', { name: null, address: 'kari <ikke en adresse>' }],
    [' KARI@firma.no', { name: null, address: 'kari@firma.no' }],
  ])('%s', (text, address) => expect(parseMailAddress(text)).toEqual(address))

  test('what was typed becomes addresses, and an unfinished one stays', () => {
    expect(parseAddressList('Ola N <ola@x.no>; Kari <kari@x.no>, OLA@x.no')).toEqual(['ola@x.no', 'kari@x.no'])
    expect(readTyped('ola@x.no, per@firma')).toEqual({ addresses: ['ola@x.no'], rest: 'per@firma' })
    expect(readTyped('ola@x.no takk')).toEqual({ addresses: ['ola@x.no'], rest: '' })
    expect(readTyped('Per i lønn')).toEqual({ addresses: [], rest: 'Per i lønn' })
    expect(['per@firma', 'per', 'a@b@c.no', 'a@.no', 'a@b.no '].map(hasUnfinishedAddress)).toEqual([true, false, true, true, false])
    expect(nameWithAddress('"Per"', 'per@x.no')).toBe('Per <per@x.no>')
  })

  test.each([
    'mailto:kari@x.no', 'MAILTO:kari@x.no?subject=Hei&cc=per@x.no;ola@x.no', '(kari@x.no)', "'kari@x.no'", '«kari@x.no».', 'kari@x.no.',
    'Kari <mailto:kari@x.no>', '\u202akari@x.no\u202c', 'kari\u200b@x.no', '"Kari" <kari@x.no>.',
  ])('%j is typed for kari@x.no', text => expect(readTyped(text)).toEqual({ addresses: ['kari@x.no'], rest: '' }))

  test('an address keeps the signs that may be its own', () => {
    expect(parseAddressList("o'hara@x.no _per+salg@x.no")).toEqual(["o'hara@x.no", '_per+salg@x.no'])
  })

  const own = ['Meg@x.no', 'post@x.no']
  const message = (more: Partial<MailMessage>): MailMessage =>
    ({ email_id: '1', direction: 'inbound', from_email: 'kari@x.no', to_addresses: ['Meg <meg@x.no>'], ...more })
  const cc = ['POST@x.no', 'per@x.no', 'kari@x.no']
  test.each<[string, Partial<MailMessage>, boolean, string[], string[]]>([
    ['a mail', { cc_addresses: cc }, false, ['kari@x.no'], []],
    ['a mail, to all', { cc_addresses: cc, to_addresses: ['meg@x.no', 'ola@x.no'] }, true, ['kari@x.no', 'ola@x.no'], ['per@x.no']],
    ['one of my own', { direction: 'outbound', from_email: 'meg@x.no', to_addresses: ['ola@x.no'] }, false, ['ola@x.no'], []],
    ['a blind copy, to all', { to_addresses: ['undisclosed-recipients:;'], cc_addresses: ['Venner:;'] }, true, ['kari@x.no'], []],
    ['a note to myself, to all', { direction: 'outbound', from_email: 'meg@x.no' }, true, ['meg@x.no'], []],
  ])('an answer to %s', (_what, more, all, to, copy) =>
    expect(replyRecipients(message(more), { all, own })).toEqual({ to, cc: copy }))

  test('the list names recipients of sent mail', () => {
    expect(threadSenderLabel(message({ direction: 'outbound', to_addresses: ['"Ola" <ola@x.no>', 'per.b@x.no'] }))).toBe('Til: Ola, per.b')
    expect(threadSenderLabel(message({ direction: 'outbound', to_addresses: null }))).toBe('Til: (ingen mottaker)')
  })
})

test('subjects get their prefix once', () => {
  expect(['Hei', 'SV: Hei', ' ', 'VS: Hei'].map(replySubject)).toEqual(['Re: Hei', 'SV: Hei', 'Re:', 'Re: VS: Hei'])
  // A line of its own would be a field of the header.
  expect(replySubject('Tilbud\r\nBcc: alle@x.no')).toBe('Re: Tilbud Bcc: alle@x.no')
  expect(replySubject(' Pris  A\tB')).toBe('Re: Pris  A\tB')
  expect(['Hei', 'vs: Hei', null, 'Re: Hei'].map(forwardSubject)).toEqual(['Fwd: Hei', 'vs: Hei', 'Fwd:', 'Fwd: Re: Hei'])
})

test('an answer and a forwarded mail carry the old one', () => {
  const mail = { email_id: '1', from_name: '"Kari"', from_email: 'kari@x.no', subject: '', body_html: '<p>Hei<p>du', to_addresses: ['a@x.no'] }
  expect(quotedReplyText(mail)).toBe('Kari <kari@x.no> skrev:\n> Hei\n>\n> du')
  expect(splitQuotedTail(`Svar\n\n${quotedReplyText({ ...mail, received_at: '2026-12-03T10:12:00Z' })}`).main).toBe('Svar')
  expect(forwardedMessageText(mail)).toBe(
    '---------- Videresendt melding ---------\nFra: Kari <kari@x.no>\nDato: \nEmne: (uten emne)\nTil: a@x.no\n\nHei\n\ndu')
})

test.each([
  ['Hei\n\nOn Monday Kari wrote:\n> a', 'Hei'],
  ['Hei\nDen 3. mars kl. 10:12 skrev Kari:\nb', 'Hei'],
  ['Hei\n\nOn Thu, Dec 3, 2026 at 10:12 AM Kari Nordmann\n<kari@firma.no> wrote:\n\n> a', 'Hei'],
  ['Takk!\ntor. 3. des. 2026 kl. 10:12 skrev Kari Nordmann <\nkari@firma.no>:\n> a', 'Takk!'],
  ['Hei\n\nAm 03.12.26 um 10:12 schrieb Kari <kari@firma.no>:\n> a', 'Hei'],
  ['Hei\n\nSendt fra min iPhone\n\n> 3. des. 2026 kl. 10:12 skrev Kari Nordmann\n> <kari@firma.no>:\n> \n> a', 'Hei\n\nSendt fra min iPhone'],
  ['Hei\n-- Original Message --\nb', 'Hei'],
  ['Hei\n_____\nb', 'Hei'],
  ['Hei\nFra: Kari\nSendt: i går\nTil: Ola\nEmne: Tilbud\n\nb', 'Hei'],
  ['> alt er sitert', ''],
  // Words below the quoted lines are the writer's, and don't unfold what is above them.
  ['Kari <kari@firma.no> skrev:\n> Kan du mandag?\n\nJa.', 'Ja.'],
  ['Ja.\n\nKari <kari@firma.no> skrev:\n> Kan du mandag?\n>> a\n\nSendt fra min iPhone', 'Ja.\n\nSendt fra min iPhone'],
  ['Svar under.\n\nKari <kari@firma.no> skrev:\n> Mandag?\nJa.\n> Tirsdag?\nNei.\n\n_____\nb',
    'Svar under.\n\nKari <kari@firma.no> skrev:\n> Mandag?\nJa.\n> Tirsdag?\nNei.'],
  ['Til info:\n\n> Fra: Kari\n> Dato: i går\n> Til: Ola\n> Emne: Tilbud\n>\n> a', 'Til info:'],
  ['12 brød kl. 08:00, takk!\nKari <kari@firma.no> skrev:\n> Hvor mange?', '12 brød kl. 08:00, takk!'],
  ['Fra: ', null],
  ['Takk\n---\nKari', null],
  ['Hun kom 08:05.\nHun skrev denne lista:\n- brød', null],
  ['Ola skrev kl. 15:30:\nVi trenger mer mel.', null],
  ['Toget:\nFra: Oslo S kl. 08:05\nTil: Bergen', null],
  ['Prisene:\n> 50 stk gir 10 %\n> 100 stk gir 15 %', null],
  ['Kl. 15:30 skrev Kari:\nVi trenger 30 brød.', null],
  ['Send dette til kari@firma.no før 14:00:\n> Vi er forsinket.', null],
])('the old mail under %j', (text, main) => {
  expect(splitQuotedTail(text)).toMatchObject(main === null ? { main: text.trim(), quote: null } : { main })
})

test('a mail of a million characters in one line is split at once', () => {
  // The time that this process had itself: a busy machine makes it wait.
  const before = process.cpuUsage()
  for (const word of [' skrev ', 'on ', '-', '_', '> ', 'fra: ', '\n', '\nfra: b', '\na skrev 10:10:', '\na@b skrev:\n> c']) splitQuotedTail(`a${word.repeat(150_000)}`)
  const { user, system } = process.cpuUsage(before)
  expect((user + system) / 1000).toBeLessThan(1500)
})

test('HTML as text', () => {
  const html = '<title>x</title><style>a{}</style><div>Hei  <b>du</b> der</div><ul><li><p>én</p><li>to</ul>'
    + '<table><tr><td>a<td>b<tr><td>c</table><pre>x\n  y</pre>slutt<br>her &amp; nå<script>bad()</script>'
  expect(htmlToText(html)).toBe('Hei du der\n\n- én\n\n- to\n\na b\nc\n\nx\n  y\n\nslutt\nher & nå')
})

test('a forwarded mail keeps the addresses behind its words', () => {
  const html = '<p><a href="https://x.no/ja?b=1&amp;c">Bekreft <b>leveringen</b> her </a>i dag, eller se <a href="https://www.x.no/">x.no</a>.'
    + '<a href="https://x.no/logo"><img src="a.png"></a><a href="https://x.no/2"><img alt="Spor pakken"></a> <a href="#b">Opp</a> <a href="mailto:per@x.no">Per</a>'
  const forwarded = (body_text: string | null) => forwardedMessageText({ email_id: '1', body_text, body_html: html }).split('\n\n')[1]
  const linked = 'Bekreft leveringen her <https://x.no/ja?b=1&c> i dag, eller se x.no.Spor pakken <https://x.no/2> Opp Per <mailto:per@x.no>'
  const complete = 'Her: https://x.no/ja, https://x.no/spor, per@x.no'
  expect([null, 'Bekreft leveringen her. https://x.no', complete].map(forwarded)).toEqual([linked, linked, complete])
  expect(htmlToText(html)).toBe('Bekreft leveringen her i dag, eller se x.no. Opp Per')
  expect(htmlToText('<a href="https://x.no/1"><style>b{}</style></a>Hei', { links: true })).toBe('<https://x.no/1> Hei')
})

describe('folding', () => {
  const thread = (unread: number[] = []) => Array.from({ length: 10 }, (_, at): MailMessage =>
    ({ email_id: String(at + 1), direction: 'inbound', read_at: unread.includes(at + 1) ? null : 'x' }))
  const none = { expanded: new Set<string>(), collapsed: new Set<string>(), unfolded: false }
  const shape = (...args: Parameters<typeof foldThreadMessages>) =>
    foldThreadMessages(...args).map(item => (item.kind === 'fold' ? item.count : `${item.message.email_id}${item.open ? '!' : ''}`))
  test.each([
    [thread(), none, [9, '10!']],
    [thread([5]), none, [4, '5!', 4, '10!']],
    [thread().slice(6), none, ['7', '8', '9', '10!']],
    [thread(), { ...none, collapsed: new Set(['10']) }, [9, '10']],
    [thread([5]), { ...none, unfolded: true }, ['1', '2', '3', '4', '5!', '6', '7', '8', '9', '10!']],
  ])('%#', (messages, state, shown) => expect(shape(messages, state)).toEqual(shown))
})

test('whoever travels with the app open quotes a mail with the time of the new place', () => {
  vi.stubEnv('TZ', 'America/New_York')
  expect([mailQuoteDate('2027-01-01T05:40:00Z'), mailFullDate('2027-01-01T05:40:00Z')])
    .toEqual(['fre. 1. jan. 2027 kl. 00:40', '1. jan. 2027, 00:40'])
  vi.stubEnv('TZ', 'Asia/Tokyo')
  expect([mailQuoteDate('2027-01-01T05:40:00Z'), mailFullDate('2027-01-01T05:40:00Z')])
    .toEqual(['fre. 1. jan. 2027 kl. 14:40', '1. jan. 2027, 14:40'])
  vi.unstubAllEnvs()
})

test('list dates', () => {
  const now = new Date(2026, 5, 10, 12)
  const at = (date: Date) => mailListDate(date.toISOString(), now)
  expect([at(new Date(2026, 5, 10, 9, 5)), at(new Date(2026, 5, 12, 8, 0)), at(new Date(2026, 4, 3)), at(new Date(2025, 4, 3)), mailListDate('x')])
    .toEqual(['09:05', '08:00', '3. mai', '03.05.2025', ''])
})
