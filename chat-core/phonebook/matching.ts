/** Finding out which contacts of a phone book use the workspace. */
import { ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { inNorwegianOrder } from '../text/names.ts'

export type PhonebookContact = { id: string; name: string; phones: readonly string[] }

type Match = {
  client_id: string
  email: string
  display_name?: string | null
  avatar_url?: string | null
  online?: boolean
  last_seen_at?: string | null
}
type UploadEntry = { client_id: string; phone: string }
type SyncAnswer = {
  /** The server's mark of this upload. */
  generation?: string
  matched?: Match[]
  /** How many people have each number in their phone book. */
  importers?: Record<string, number>
  /** What the server couldn't handle now. */
  retry?: unknown[]
}

export type ContactOnZelto = {
  id: string
  /** As the phone book has it. */
  name: string
  email: string
  displayName: string
  avatarUrl: string | null
  online: boolean
  lastSeenAt: string | null
  importers: number
  /** Found for the first time. */
  isNew: boolean
}
export type PhonebookSnapshot = {
  onZelto: ContactOnZelto[]
  /** Those whom the most people know come first. */
  invitable: { id: string; name: string; importers: number }[]
  unreadable: unknown[]
  syncedAt: string
}

const PATH = '/api/team-chat/phonebook'
const MOST_ENTRIES = 5000
const BATCH = 500
const FRESH_MS = 24 * 60 * 60_000

/** A number that can be compared; '' for what is too short for one. National ones get their country on the server. */
export function phonebookNumber(text: string): string {
  const digits = text.replace(/\D/g, '')
  if (digits.length < 5) return ''
  if (digits.startsWith('00') && text.trim().startsWith('00')) return `+${digits.slice(2)}`
  return text.trim().startsWith('+') ? `+${digits}` : digits
}

export function phonebookEntries(contacts: readonly PhonebookContact[]): UploadEntry[] {
  return contacts.flatMap(({ id, phones }) => {
    const numbers = phones.map(phonebookNumber)
    return numbers.flatMap((phone, index) =>
      (phone && numbers.indexOf(phone) === index ? { client_id: `${id}:${index}`, phone } : []))
  })
}

/** Changes when a contact or a number does; nothing else can be read from it. */
export function phonebookFingerprint(contacts: readonly PhonebookContact[]): string {
  const text = contacts
    .map(({ id, phones }) => `${id}=${phones.map(phonebookNumber).filter(Boolean).sort().join(',')}`)
    .sort()
    .join(';')
  let hash = 0
  for (let place = 0; place < text.length; place += 1) hash = (Math.imul(hash, 31) + text.charCodeAt(place)) | 0
  return `${contacts.length}:${(hash >>> 0).toString(36)}`
}

export function isPhonebookStale(
  syncedAt: string | null | undefined,
  storedFingerprint: string | null | undefined,
  fingerprint: string,
  now: number,
): boolean {
  return !syncedAt || storedFingerprint !== fingerprint || !(now - Date.parse(syncedAt) <= FRESH_MS)
}

type SyncBody = { contacts: UploadEntry[]; region: string; full: true; sweep_since?: string }

export const postPhonebookSync = (client: ApiClient, body: SyncBody): Promise<SyncAnswer | null> =>
  client.post(`${PATH}/sync`, body)

export const getMatchedContacts = (client: ApiClient): Promise<{ contacts?: Omit<Match, 'client_id'>[] }> =>
  client.get(PATH)

/** The server forgets the phone book. */
export const deletePhonebook = (client: ApiClient): Promise<unknown> => client.del(PATH)

export async function syncPhonebook(
  client: ApiClient,
  contacts: readonly PhonebookContact[],
  { region, previous, onProgress }: {
    region?: string
    previous?: PhonebookSnapshot | null
    onProgress?: (done: number, total: number) => void
  } = {},
): Promise<PhonebookSnapshot> {
  const common = { region: (region || 'NO').slice(0, 2).toUpperCase(), full: true as const }
  const entries = phonebookEntries(contacts).slice(0, MOST_ENTRIES)
  const batches = Math.ceil(entries.length / BATCH)
  const found: Found = { matched: new Map(), importers: new Map(), unreadable: [] }
  let generation = ''
  for (let batch = 0; batch < batches; batch += 1) {
    const answer = await postPhonebookSync(client, {
      contacts: entries.slice(batch * BATCH, (batch + 1) * BATCH),
      ...common,
    })
    generation ||= answer?.generation ?? ''
    for (const match of answer?.matched ?? []) found.matched.set(match.client_id, match)
    for (const [id, count] of Object.entries(answer?.importers ?? {})) found.importers.set(id, count)
    found.unreadable.push(...(answer?.retry ?? []))
    onProgress?.(batch + 1, batches)
  }
  generation ||= (await postPhonebookSync(client, { contacts: [], ...common }))?.generation ?? ''
  // What wasn't sent since then is gone from the phone, and goes from the server too.
  await postPhonebookSync(client, { contacts: [], ...common, sweep_since: generation })
  return buildPhonebookSnapshot(contacts, found, { previous, syncedAt: generation })
}

type Found = { matched: Map<string, Match>; importers: Map<string, number>; unreadable: unknown[] }

export function buildPhonebookSnapshot(
  contacts: readonly PhonebookContact[],
  { matched, importers, unreadable }: Found,
  { previous, syncedAt }: { previous?: PhonebookSnapshot | null; syncedAt: string },
): PhonebookSnapshot {
  const known = new Set(previous?.onZelto.map(contact => contact.email))
  const onZelto = new Map<string, ContactOnZelto>()
  const invitable: PhonebookSnapshot['invitable'] = []
  for (const { id, name, phones } of contacts) {
    const ids = phones.map((_, index) => `${id}:${index}`)
    const match = ids.map(one => matched.get(one)).find(Boolean)
    const count = Math.max(0, ...ids.map(one => importers.get(one) ?? 0))
    if (!match) {
      if (phones.some(phonebookNumber)) invitable.push({ id, name, importers: count })
    } else if (!onZelto.has(match.email)) {
      const isNew = Boolean(previous) && !known.has(match.email)
      onZelto.set(match.email, { ...contactOf(match), id, name, importers: count, isNew })
    }
  }
  return {
    onZelto: [...onZelto.values()].sort((a, b) => inNorwegianOrder(a.displayName || a.name, b.displayName || b.name)),
    invitable: invitable.sort((a, b) => b.importers - a.importers || inNorwegianOrder(a.name, b.name)),
    unreadable,
    syncedAt,
  }
}

/** Somebody of whom only the server has told. */
export const contactOf = (match: Omit<Match, 'client_id'>): ContactOnZelto => ({
  id: match.email,
  name: match.display_name || match.email,
  email: match.email,
  displayName: match.display_name ?? '',
  avatarUrl: match.avatar_url ?? null,
  online: match.online ?? false,
  lastSeenAt: match.last_seen_at ?? null,
  importers: 0,
  isNew: false,
})

const ERRORS: Readonly<Record<string, string>> = {
  contacts_unavailable: 'Zelto kan ikke matche kontakter akkurat nå. Prøv igjen senere.',
  contact_limit_reached: 'Telefonboka er for stor til å synkroniseres i sin helhet.',
  too_many_requests: 'For mange forsøk. Vent et minutt.',
}

export function phonebookErrorText(failure: unknown): string {
  const code = (failure instanceof ZeltoHttpError && failure.code) || ''
  return (Object.hasOwn(ERRORS, code) && ERRORS[code])
    || 'Kunne ikke synkronisere kontaktene. Sjekk nettforbindelsen.'
}

export const phonebookInviteText = (link: string, count: number) =>
  `Hei! Jeg bruker Zelto Chat til jobbprat${count > 0 ? `, og ${count} av kontaktene dine er her allerede` : ''}. `
  + `Bli med: ${link}`
