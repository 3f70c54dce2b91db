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
  const rest = lines.join('\n')
  const email = /[^\s<>@,;]+@[^\s<>@,;]+\.[^\s<>@,;]+/.exec(rest)?.[0] ?? ''
  const number = /\+?\d[\d\s()./-]{4,}\d/.exec(rest.replace(email, ' '))?.[0].trim() ?? ''
  const phone = phoneCallLink(number) ? number : ''
  return name && (email || phone) ? { name, email, phone } : null
}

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
