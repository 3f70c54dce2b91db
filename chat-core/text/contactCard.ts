/** A contact travels as an ordinary message: the name, then how to reach them. */
import { oneLine, parseLocationMessage } from './place.ts'

export type SharedContact = { name: string; email: string; phone: string }

const PERSON = '👤'

/** Null without a name or without any way to reach them. */
export function formatContactMessage({ name, email, phone }: SharedContact): string | null {
  const ways = [phoneCallLink(phone) && phone.trim(), email.trim()].filter(Boolean)
  return oneLine(name) && ways.length > 0 ? `${PERSON} ${oneLine(name)}\n${ways.join(' · ')}` : null
}

export function parseContactMessage(text: string): SharedContact | null {
  const [first = '', ...lines] = text.split('\n')
  const name = first.trim().startsWith(PERSON) ? first.trim().slice(PERSON.length).trim() : ''
  // People write more below, with dates that look like numbers.
  const ways = lines.filter(line => line.trim() && isEmptyWithout(line, EMAIL, NUMBER))
  const rest = (ways.length > 0 ? ways : lines).join('\n')
  const email = EMAIL.exec(rest)?.[0] ?? ''
  const number = NUMBER.exec(rest.replace(email, ' '))?.[0].trim() ?? ''
  const phone = phoneCallLink(number) ? number : ''
  return name && (email || phone) ? { name, email, phone } : null
}

/** What somebody wrote below a contact, without the line that the card shows. */
export const wordsBelowContact = (text: string, { email, phone }: SharedContact): string =>
  text.split('\n').slice(1).filter(line => !line.trim() || !isEmptyWithout(line, email, phone)).join('\n').trim()

const EMAIL = /[^\s<>@,;]+@[^\s<>@,;]+\.[^\s<>@,;]+/
const NUMBER = /\+?\d(?:[\d()./-]|[^\S\n]){4,}\d/

const isEmptyWithout = (line: string, email: string | RegExp, phone: string | RegExp) =>
  /^[\s·,;(+]*$/.test(line.replace(email, ' ').replace(phone, ' '))

/** The link that dials a number; empty when it is too short for one. */
export function phoneCallLink(phone: string): string {
  const digits = phone.replace(/\D/g, '')
  return digits.length >= 5 ? `tel:${phone.trim().startsWith('+') ? '+' : ''}${digits}` : ''
}

/** One line for a list or a notification; null for any other message. */
export function locationOrContactPreview(text: string): string | null {
  const place = parseLocationMessage(text)
  if (place) return `📍 ${place.label || 'Posisjon'}`
  const contact = parseContactMessage(text)
  return contact && `${PERSON} ${contact.name}`
}
