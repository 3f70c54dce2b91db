/*
 * Pins down the exact Norwegian wording, ranking and fallbacks of the text helpers, mostly as
 * tables of input and expected output. Whatever depends on the time gets its "now" as an argument,
 * so no clock is faked; only the time zone is set, around the first group. The people tests run
 * the real scoring, ranking and directory loading on small made-up members, with a fake fetch in
 * place of the server.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { Conversation } from '../api/types.ts'
import { runWithConcurrency } from '../flights.ts'
import { filterCompanies, normalizeCompanies, pickCompany } from './companies.ts'
import {
  daySeparatorLabel, formatDayAndClock, formatEndDay, formatListTime, formatListTimeAndYear, greetingFor, isSameDay, todayLabel,
} from './dates.ts'
import { fileTypeLabel, formatFileSize } from './fileTypes.ts'
import { guestBadge } from './guests.ts'
import { linkify } from './links.ts'
import { meetingCodeFromText } from './meetingCode.ts'
import { displayNameFromEmail, initialsFor, senderDisplayName, typingLine } from './names.ts'
import { loadDirectoryAcrossCompanies, memberQueryScore, rankMembers, recentDirectContacts } from './people.ts'

describe('times and days', () => {
  const machineZone = process.env.TZ
  // The times below carry no offset, so they are read in the local zone. The tables hold them as
  // strings because tables are built before this hook runs; a Date made there would use the
  // machine's own zone.
  beforeAll(() => {
    process.env.TZ = 'Europe/Oslo'
  })
  afterAll(() => {
    process.env.TZ = machineZone
  })

  // Summer time began in the night to 29 March 2026, so that day had 23 hours.
  test.each([
    ['2026-03-30T10:00', '2026-03-30T08:05', '08:05', 'I dag'],
    ['2026-03-30T00:01', '2026-03-29T23:59', 'i går', 'I går'],
    ['2026-03-30T00:01', '2026-03-29T00:30', 'i går', 'I går'],
    ['2026-03-30T10:00', '2026-03-31T08:05', '08:05', 'I dag'],
    ['2026-03-30T10:00', '2026-03-24T08:05', 'tir.', '24. mars 2026'],
    ['2026-03-30T10:00', '2026-03-05T08:05', '05.03', '5. mars 2026'],
    ['2026-03-30T10:00', 'soon', '', ''],
    ['2026-03-30T10:00', '', '', ''],
  ])('seen at %s, %s is "%s" in a list and "%s" in a thread', (now, time, inList, inThread) => {
    // Calendar days count, not hours: from 00:30 on the 29th to 00:01 on the 30th only 22 hours
    // and 31 minutes pass, yet it is "i går". A time from tomorrow is shown as today's, six days
    // back is still a weekday, and an unreadable time gives an empty text.
    expect(formatListTime(time, new Date(now))).toBe(inList)
    expect(daySeparatorLabel(time, new Date(now))).toBe(inThread)
  })

  test('what ends later has its date', () => {
    // Unlike in the lists above, a time after today is not taken for today. Only today and
    // yesterday get a clock, and the year appears only when it differs.
    const ends = ['2026-03-30T14:30', '2026-03-31T00:05', '2027-03-01T12:00', '2026-03-29T14:30', '']
    expect(ends.map(end => formatEndDay(end, new Date('2026-03-30T10:00'))))
      .toEqual(['I dag 14:30', '31. mars', '1. mars 2027', 'I går 14:30', ''])
  })

  // Morning runs from 05:00 until before 11:00. Without a name the comma goes too.
  test.each([
    ['04:59', 'Ingrid Aune', 'Hei, Ingrid.'],
    ['05:00', 'Ingrid Aune', 'God morgen, Ingrid.'],
    ['11:00', ' Ingrid ', 'Hei, Ingrid.'],
    ['18:00', '', 'God kveld.'],
  ])('at %s "%s" is greeted with "%s"', (clock, name, greeting) => {
    const now = new Date(`2026-03-29T${clock}`)
    expect([greetingFor(name, now), todayLabel(now)]).toEqual([greeting, 'Søndag 29. mars'])
  })

  // Nearness is judged before the year: 30 December is four days before 3 January, so it stays a
  // weekday although the year has changed.
  test.each([
    ['2027-01-03T10:00', '2023-12-22T08:05', '22.12.2023'],
    ['2026-12-31T10:00', '2026-12-22T08:05', '22.12'],
    ['2027-01-03T10:00', '2026-12-30T08:05', 'ons.'],
    ['2027-01-03T10:00', '2027-01-03T08:05', '08:05'],
  ])('seen at %s, %s is "%s" where things may be years old', (now, time, text) => {
    expect(formatListTimeAndYear(time, new Date(now))).toBe(text)
  })

  test('a day with its clock, and days that are the same', () => {
    expect(formatDayAndClock('2026-03-29T23:59', new Date('2026-03-30T00:01'))).toBe('I går, 23:59')
    expect(isSameDay('2026-03-29T00:01', '2026-03-29T23:59')).toBe(true)
    expect(isSameDay('2026-03-29T23:59', '2026-03-30T00:01')).toBe(false)
    // Two missing times don't count as the same day.
    expect(isSameDay(null, null)).toBe(false)
  })
})

// A program's ending outweighs the type that was sent with it, so "Faktura.pdf.exe" isn't shown as
// a PDF. An ending like "backup123" is passed over for the type, whose parameters are cut off.
test.each([
  ['image/jpeg', 'a', 'JPEG-bilde'],
  ['application/pdf; charset=x', 'a', 'PDF-dokument'],
  ['', 'report.final.docx', 'DOCX-fil'],
  ['application/x-thing; charset=x', 'notes.backup123', 'X-THING-fil'],
  ['', 'notes', 'Ukjent filtype'],
  ['application/pdf', 'Faktura.pdf.exe', 'EXE-fil'],
])('a file of type "%s" named %s is shown as "%s"', (type, name, label) => {
  expect(fileTypeLabel(type, name)).toBe(label)
})

// Units step by 1024. Kilobytes are whole, so 1.5 becomes 2; megabytes keep a decimal at 1.5 but
// not at 11.44.
test.each([
  [0, ''],
  [1023, '1023 B'],
  [1536, '2 kB'],
  [1_572_864, '1.5 MB'],
  [12_000_000, '11 MB'],
])('%i bytes are "%s"', (bytes, text) => expect(formatFileSize(bytes)).toBe(text))

test('names, initials and typing lines', () => {
  expect(displayNameFromEmail('sales.team_north-east@firma.no')).toBe('Sales Team North East')
  const people = ['sales.team_north-east@firma.no', 'Åse', 'Kari Anne Moe', ' ']
  // Several words give the first letters of the first and the last; a single word gives its first
  // two letters.
  expect(people.map(initialsFor)).toEqual(['SE', 'ÅS', 'KM', '?'])
  expect(senderDisplayName('"Kari Moe"', 'kari@firma.no')).toBe('Kari Moe')
  expect(senderDisplayName('""', 'kari@firma.no')).toBe('kari')
  // The mark that turns the writing direction is removed, so the name shows in the order its
  // letters are stored.
  expect(senderDisplayName('\u202eeoM iraK', 'ond@x.no')).toBe('eoM iraK')
  expect([[], ['Kari', ''], ['Kari', 'Ola'], ['a', 'b', 'c']].map(typingLine)).toEqual([
    '',
    'Kari skriver…',
    'Kari og Ola skriver…',
    '3 skriver…',
  ])
})

// Seventeen letters give null rather than the first sixteen, since the code must end at a word
// boundary.
test.each([
  ['se https://zelto.no/mote/ABCdef12.', 'abcdef12'],
  ['vaduzuzev://mote/abc123', 'abc123'],
  ['/mote/abcdefghijklmnopq', null],
  ['/mote/abc', null],
])('the meeting in "%s" is %s', (text, code) => expect(meetingCodeFromText(text)).toBe(code))

// Punctuation after a link stays outside it, and a closing bracket belongs to the link only when
// its opening one does. "App#42" vanishes from the text before the pull request because the link's
// label already says it.
test.each([
  ['bare tekst', [{ text: 'bare tekst' }]],
  ['', []],
  ['Se www.zelto.no.', [{ text: 'Se ' }, { text: 'www.zelto.no', url: 'https://www.zelto.no' }, { text: '.' }]],
  ['(se https://a.no/Brød_(mat)).', [{ text: '(se ' }, { text: 'https://a.no/Brød_(mat)', url: 'https://a.no/Brød_(mat)' }, { text: ').' }]],
  ['(HTTPS://a.no/b)', [{ text: '(' }, { text: 'HTTPS://a.no/b', url: 'HTTPS://a.no/b' }, { text: ')' }]],
  [
    'Fikset i App#42 https://github.com/zelto/app/pull/42',
    [
      { text: 'Fikset i ' },
      { text: 'https://github.com/zelto/app/pull/42', url: 'https://github.com/zelto/app/pull/42', label: 'app#42' },
    ],
  ],
  [
    'https://github.com/zelto/app/pull/42/files',
    [{ text: 'https://github.com/zelto/app/pull/42/files', url: 'https://github.com/zelto/app/pull/42/files' }],
  ],
])('the links of "%s"', (text, parts) => expect(linkify(text)).toEqual(parts))

test('a guest sees the host, and a host sees how many guests there are', () => {
  const row: Conversation = { conversation_id: 'a:1' }
  expect(guestBadge({ ...row, guest: true, host_company: { name: 'Fjord AS' } })).toBe('Gjest hos Fjord AS')
  expect(guestBadge({ ...row, my_role: 'guest' })).toBe('Gjest')
  expect([0, 1, 2].map(guest_count => guestBadge({ ...row, guest_count }))).toEqual([null, '1 gjest', '2 gjester'])
})

describe('finding people', () => {
  const kari = { email: 'kari.moe@fjord.no', name: 'Kari Moe', company_slug: 'fjord', company_name: 'Fjord Invest' }
  const ase = { email: 'post@berg.no', display_name: 'Åse Bjørnstad', company_slug: 'berg' }

  // Each word adds its own score, and 50 more come when the name begins with the whole query.
  // "kari" gives 100 + 50, while "mo" begins only the second word and gives 90. One word that fits
  // nowhere makes the result null, but an empty query fits everybody with 0.
  test.each([
    [kari, 'Kari Moe', 100 + 90 + 50],
    [kari, 'kari', 150],
    [kari, 'mo', 90],
    [kari, 'km', 70],
    [kari, 'ari', 60],
    [kari, 'fjord.no', 40],
    [kari, 'invest', 20],
    [kari, 'kari berg', null],
    [kari, '  ', 0],
    [ase, 'ase bjornstad', 240],
    [ase, 'post', 80],
  ])('%o scores for "%s": %s', (member, query, score) => expect(memberQueryScore(member, query)).toBe(score))

  test('ranks by fit, then by whom I talked to, then by name, each person once', () => {
    // The first two rows are one person, as case in addresses is ignored, and the row with a name
    // wins. Three names begin with "ol" and score 150; "Per Olsen" gets 90. All calls share this
    // array, so the lists kept for it must stay apart by company.
    const members = [
      { email: 'ola@a.no', company_slug: 'a' },
      { email: 'OLA@a.no', name: 'Ola Ås', company_slug: 'a' },
      { email: 'olga@a.no', name: 'Olga Aas', company_slug: 'a' },
      { email: 'olav@b.no', name: 'Olav Berg', company_slug: 'b' },
      { email: 'per@b.no', name: 'Per Olsen', company_slug: 'b' },
    ]
    const names = (options = {}) => rankMembers(members, 'ol', options).map(member => member.name)
    expect(names({ recent: ['ola@A.no'] })).toEqual(['Ola Ås', 'Olav Berg', 'Olga Aas', 'Per Olsen'])
    expect(names({ companySlug: 'b' })).toEqual(['Olav Berg', 'Per Olsen'])
    expect(names({ companySlug: 'direct', limit: 1 })).toEqual(['Ola Ås'])
  })

  test('recent contacts are listed once, the newest conversation first', () => {
    const direct = (member_email: string, last_message_at?: string): Conversation => {
      const participants = [{ member_email }, { member_email: 'Me@a.no' }]
      return { conversation_id: `direct:${member_email}`, kind: 'direct', last_message_at, participants }
    }
    // The conversation without a time sorts last, so the address is kept as the newer one spells
    // it.
    const rows = [direct('ola@a.no'), direct('kari@a.no', '2026-01-01'), direct('Ola@a.no', '2026-01-02')]
    expect(recentDirectContacts(rows, 'me@a.no')).toEqual(['Ola@a.no', 'kari@a.no'])
  })

  test('the directory survives a company that cannot be reached, but not all of them', async () => {
    const companies = [{ slug: 'a', name: 'A' }, { slug: 'b', name: 'B' }]
    const fetchDirectory = (broken: string[]) => async (slug: string) => {
      if (broken.includes(slug)) throw new Error(`no ${slug}`)
      return { members: [{ email: 'me@a.no' }, { email: 'kari@a.no', display_name: 'Kari' }] }
    }
    const load = (...broken: string[]) =>
      loadDirectoryAcrossCompanies(companies, 'me@a.no', fetchDirectory(broken), runWithConcurrency)
    expect(await load('a')).toEqual([
      { email: 'kari@a.no', display_name: 'Kari', name: 'Kari', company_slug: 'b', company_name: 'B' },
    ])
    // Only when every company fails is an error thrown, and it is the first one.
    await expect(load('a', 'b')).rejects.toThrow('no a')
  })
})

test('companies are read once each, chosen and filtered', () => {
  // The first row with a slug wins, a missing name falls back to the slug, and a row without a
  // slug is dropped.
  const companies = normalizeCompanies([
    { slug: 'fjord', name: 'Fjørd AS', company_no: '7' },
    { company_slug: 'berg' },
    { slug: 'fjord', name: 'again' },
    { name: 'no slug' },
  ])
  expect(companies).toEqual([{ slug: 'fjord', name: 'Fjørd AS', company_no: 7 }, { slug: 'berg', name: 'berg' }])
  expect(pickCompany(companies, 'berg')).toBe('berg')
  expect(pickCompany(companies, 'gone')).toBe('fjord')
  expect(pickCompany([], 'berg')).toBe('')
  expect(filterCompanies(companies, 'as FJORD').map(company => company.slug)).toEqual(['fjord'])
})
