/*
 * Checks that places and contacts, sent as ordinary text, read back as the same tidied values, and
 * that texts and numbers which don't qualify are turned down.
 */
import { expect, test } from 'vitest'
import { formatContactMessage, locationOrContactPreview, parseContactMessage, phoneCallLink } from './contactCard.ts'
import { formatLocationMessage, parseLocationMessage } from './place.ts'

test('a place travels as a text and comes back', () => {
  const text = formatLocationMessage({ lat: 59.9139, lon: 10.7522, label: '  Oslo   S ' })!
  expect(text).toMatch(/^📍 Oslo S\nhttps:\/\/.+\/maps\/search\/\?api=1&query=59\.9139,10\.7522$/)
  expect(parseLocationMessage(text)).toEqual({ lat: 59.9139, lon: 10.7522, label: 'Oslo S' })
  // The longitude 1e-5 is written out as 0.00001, since the reader's pattern knows no exponents.
  // The blank label travels as "Posisjon" and comes back empty.
  const nameless = formatLocationMessage({ lat: -33.5, lon: 1e-5, label: ' ' })!
  expect(parseLocationMessage(nameless)).toEqual({ lat: -33.5, lon: 0.00001, label: '' })
  expect(locationOrContactPreview(nameless)).toBe('📍 Posisjon')
  // 95 still matches the pattern for the link, so it is the range check that turns it down.
  expect(parseLocationMessage(text.replace('59.9139', '95'))).toBeNull()
  for (const [lat, lon] of [[0, 0], [91, 0], [NaN, 10]]) {
    expect(formatLocationMessage({ lat: lat!, lon: lon!, label: '' })).toBeNull()
  }
})

test.each([
  [{ name: 'Kari  Moe', email: '', phone: '+47 911 22 333' }, { name: 'Kari Moe', email: '', phone: '+47 911 22 333' }],
  [{ name: 'Kari', email: 'kari99887@x.no', phone: '1234' }, { name: 'Kari', email: 'kari99887@x.no', phone: '' }],
  [{ name: 'Kari', email: '', phone: '1234' }, null],
  [{ name: ' ', email: 'kari@x.no', phone: '' }, null],
])('the contact %j comes back as %j', (contact, read) => {
  const text = formatContactMessage(contact)
  // A null from formatting passes straight through, so an expected null may come from either step.
  expect(text && parseContactMessage(text)).toEqual(read)
})

// A later address doesn't replace the one already read, and neither a date nor "12 kaker" counts
// as a phone number.
test('what is written below a contact is none of its numbers', () => {
  const contact = { name: 'Kari', email: 'kari@x.no', phone: '' }
  expect(parseContactMessage(`${formatContactMessage(contact)}\n12.03.2026: post@y.no`)).toEqual(contact)
  expect(parseContactMessage('👤 Kari\n911 22 333\n12 kaker')).toEqual({ name: 'Kari', email: '', phone: '911 22 333' })
  expect(parseContactMessage('👤 Kari\nSentralbord: 911 22 333')?.phone).toBe('911 22 333')
})

test('only a number that can be dialled gets a link', () => {
  // Blanks, brackets and hyphens go, but a leading plus stays.
  expect([phoneCallLink('+47 (911) 22-333'), phoneCallLink('911 22 333'), phoneCallLink('1881')])
    .toEqual(['tel:+4791122333', 'tel:91122333', ''])
  expect(parseContactMessage('👤 Lunsj?\nKl. 11')).toBeNull()
})
