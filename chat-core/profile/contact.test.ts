import { expect, test } from 'vitest'
import { cardFormOf, mergeProfileCardEdit } from './cardEdit.ts'
import { contactLinks, contactShareText, presenceText, profileLinkUrl } from './contact.ts'

test.each([
  [{ email: 'kari@x.no?bcc=alle@x.no' }, 'kari@x.no?bcc=alle@x.no', 'mailto:kari@x.no%3Fbcc%3Dalle@x.no'],
  [{ phone: '+47 (22) 33+44 55' }, '+47 (22) 33+44 55', 'tel:+4722334455'],
  [{ phone: '12' }, '12', ''],
  [{ linkedin: 'https://www.linkedin.com/company/acme%20as/' }, 'in/acme as', 'https://www.linkedin.com/company/acme%20as/'],
  [{ linkedin: 'https://linkedin.com/in/50%' }, 'in/50%', 'https://linkedin.com/in/50%'],
  [{ website: 'https://www.x.no/' }, 'x.no', 'https://www.x.no/'],
  [{ website: 'javascript:alert(1)' }, 'javascript:alert(1)', ''],
])('%j shows "%s" and opens "%s"', (card, value, href) =>
  expect(contactLinks(card)).toMatchObject([{ value, href }]))

test.each([
  [' x.no/a:b ', 'https://x.no/a:b'],
  ['HTTP://x.no', 'HTTP://x.no'],
  ['ftp://x.no', ''],
  ['x.no:8080', ''],
  ['x no', ''],
  [' ', ''],
])('"%s" is stored as "%s"', (text, url) => expect(profileLinkUrl(text)).toBe(url))

test('a card tells when somebody was here and can be sent as a text', () => {
  const now = new Date(2026, 4, 6, 12)
  const seen = (...time: [number, number, number, number, number]) =>
    presenceText({ last_seen_at: new Date(...time).toISOString() }, now)
  expect([seen(2026, 4, 6, 9, 5), seen(2026, 4, 5, 9, 5), presenceText({})]).toEqual([
    'sist sett i dag 09:05', 'sist sett i går', '',
  ])
  expect(contactShareText({
    email: 'kari@x.no',
    display_name: 'Kari Nordmann',
    job_title: 'Baker',
    location: 'Ålesund',
    website: 'x.no/',
  })).toBe('Kari Nordmann\nBaker\nÅlesund\nE-post: kari@x.no\nNettside: https://x.no/')
})

test('an edited card leaves the rest of the profile alone', () => {
  const form = { ...cardFormOf({ email: 'kari@x.no', phone: '12345', location: 'Oslo' }), phone: '', website: ' x.no ' }
  const profile = { settings: { theme: 'dark' }, account: { phone: '12345', locale: 'nb' }, card: 'not a record' }
  expect(mergeProfileCardEdit(profile, form)).toEqual({
    settings: { theme: 'dark' },
    account: { displayName: '', jobTitle: '', phone: '', locale: 'nb' },
    card: { department: '', location: 'Oslo', linkedin: '', website: 'https://x.no' },
  })
})
