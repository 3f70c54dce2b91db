/** Addresses in mail: "Kari <kari@firma.no>" or the bare address. */
import { withoutDirectionMarks } from '../../common/fileNames.ts'
import type { MailMessage, MailThread } from '../api/mail.ts'
import { senderDisplayName } from '../text/names.ts'

export type MailAddress = { name: string | null; address: string }

export function parseMailAddress(text: string): MailAddress {
  const trimmed = text.trim()
  const start = trimmed.lastIndexOf('<')
  const inside = start >= 0 && trimmed.endsWith('>') ? trimmed.slice(start + 1, -1) : ''
  if (!/^[^<>\s@]+@[^<>\s]+$/.test(inside.trim())) return { name: null, address: trimmed.toLowerCase() }
  return { name: withoutQuotes(trimmed.slice(0, start).trim()) || null, address: inside.trim().toLowerCase() }
}

/** One "@", and a dot inside what follows it. */
export function isMailAddress(text: string): boolean {
  const [name, host, more] = text.trim().split('@')
  return Boolean(name) && more === undefined && !/[\s<>]/.test(text.trim()) && (host ?? '').slice(1, -1).includes('.')
}

/** What somebody typed or pasted, as addresses. Words of names between them are left out. */
export const parseAddressList = (text: string): string[] => readTyped(text).addresses

/**
 * Turns typed text into addresses. `rest` is what must not get lost: an address that isn't finished, or a text in which
 * there was no address at all.
 */
export function readTyped(text: string): { addresses: string[]; rest: string } {
  const pieces = withoutLinkParts(text).split(/[,;\s]+/).filter(Boolean)
  const isRead = (piece: string) => isMailAddress(withoutWrapping(piece))
  const addresses = uniqueAddresses(pieces.filter(isRead).map(withoutWrapping))
  if (addresses.length === 0) return { addresses, rest: text.trim() && text }
  return { addresses, rest: pieces.filter(piece => piece.includes('@') && !isRead(piece)).join(' ') }
}

/** Copied links bring "mailto:" and the subject of a mail, and copied texts signs that nobody sees. */
const withoutLinkParts = (text: string) =>
  text.replace(/\p{Cf}/gu, '').replace(/\bmailto:([^\s?]*)(?:\?\S*)?/gi, '$1')

/** What stands around an address in a text: brackets, quotes, and the end of its sentence. No host ends in such a sign. */
const withoutWrapping = (piece: string) =>
  piece.replace(/^(?:[([{<"«“„‘]|'(?=.*'))+/, '').replace(/[^\p{L}\p{N}]+$/u, '')

/** Somebody would never get the mail. */
export const hasUnfinishedAddress = (typed: string): boolean => readTyped(typed).rest.includes('@')

export function uniqueAddresses(list: readonly string[], excluded: ReadonlySet<string> = new Set()): string[] {
  const addresses = list.map(text => parseMailAddress(text).address)
  return [...new Set(addresses)].filter(address => address && !excluded.has(address))
}

export function nameWithAddress(name: string | null | undefined, address: string): string {
  const shown = withoutQuotes(name ?? '')
  return withoutDirectionMarks(shown ? `${shown} <${address}>` : address)
}

/** Who stands in the list: the sender, or the recipients of what the person sent. */
export function threadSenderLabel({ direction, to_addresses, from_name, from_email }: MailThread | MailMessage): string {
  if (direction !== 'outbound') return senderDisplayName(from_name, from_email ?? '')
  const names = (to_addresses ?? []).map(displayNameOf)
  return `Til: ${names.join(', ') || '(ingen mottaker)'}`
}

export function displayNameOf(text: string): string {
  const { name, address } = parseMailAddress(text)
  return senderDisplayName(name, address)
}

/** `own` are the person's addresses. An answer to one's own mail goes where that went. */
export function replyRecipients(
  message: MailMessage,
  { all, own }: { all: boolean; own: readonly string[] },
): { to: string[]; cc: string[] } {
  const mine = new Set(uniqueAddresses(own))
  const sender = parseMailAddress(message.from_email ?? '').address
  const to = receiversIn(message.to_addresses)
  const orSender = (addresses: string[]) => (addresses.length > 0 ? addresses : uniqueAddresses([sender]))
  if (!all) {
    const isMine = message.direction === 'outbound' || mine.has(sender)
    return { to: isMine ? orSender(uniqueAddresses(to)) : uniqueAddresses([sender]), cc: [] }
  }
  const recipients = orSender(uniqueAddresses([sender, ...to], mine))
  return { to: recipients, cc: uniqueAddresses(receiversIn(message.cc_addresses), new Set([...mine, ...recipients])) }
}

/** A mail may name groups without telling who is in them, such as "undisclosed-recipients:;". */
const receiversIn = (addresses: readonly string[] | null | undefined) =>
  (addresses ?? []).filter(address => address.includes('@'))

const withoutQuotes = (name: string) => name.replace(/^"/, '').replace(/"$/, '').trim()
