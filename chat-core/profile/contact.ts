/** What a person's card says about them, and where its lines lead. */
import type { ContactProfile } from '../api/types.ts'
import { formatClock, formatListTime } from '../text/dates.ts'

export type ContactLink = {
  kind: 'email' | 'phone' | 'linkedin' | 'website'
  label: string
  /** As it is shown. */
  value: string
  /** '' when there is nothing to open. */
  href: string
}

type Card = Partial<Pick<ContactProfile, 'email' | 'phone' | 'linkedin' | 'website'>>

export function contactLinks({ email, phone, linkedin, website }: Card): ContactLink[] {
  const links: ContactLink[] = []
  if (email) links.push({ kind: 'email', label: 'E-post', value: email, href: mailHref(email) })
  if (phone) links.push({ kind: 'phone', label: 'Telefon', value: phone, href: phoneHref(phone) })
  if (linkedin) {
    links.push({ kind: 'linkedin', label: 'LinkedIn', value: linkedinLabel(linkedin), href: profileLinkUrl(linkedin) })
  }
  if (website) {
    const value = withoutScheme(website).replace(/\/$/, '')
    links.push({ kind: 'website', label: 'Nettside', value, href: profileLinkUrl(website) })
  }
  return links
}

/** The address comes from other people: unencoded, it could add recipients and a text. */
const mailHref = (email: string) => `mailto:${encodeURIComponent(email.trim()).replaceAll('%40', '@')}`

export function phoneHref(phone: string): string {
  const number = phone.replace(/[^\d+]/g, '').replace(/(?!^)\+/g, '')
  return number.length >= 3 ? `tel:${number}` : ''
}

export function linkedinLabel(url: string): string {
  const name = /linkedin\.com\/(?:in|company)\/([^/?#]+)/i.exec(url)?.[1]
  return name ? `in/${decoded(name)}` : withoutScheme(url)
}

/** What a person typed as an address on the web, ready to be opened; '' for anything else. */
export function profileLinkUrl(text: string): string {
  const url = text.trim().slice(0, 300)
  if (/^https?:\/\/\S+$/i.test(url)) return url
  const isElsewhere = url.includes('://') || url.split('/', 1)[0]!.includes(':')
  return !url || /\s/.test(url) || isElsewhere ? '' : `https://${url}`
}

export const contactRoleLine = ({ job_title, department }: Pick<ContactProfile, 'job_title' | 'department'>) =>
  joined(' · ', job_title, department)

export function presenceText(
  { online, last_seen_at: at }: Pick<ContactProfile, 'online' | 'last_seen_at'>,
  now = new Date(),
): string {
  if (online) return 'pålogget'
  const time = formatListTime(at, now)
  if (!time) return ''
  return time === formatClock(at) ? `sist sett i dag ${time}` : `sist sett ${time}`
}

/** The whole card as a text that can be sent anywhere. */
export function contactShareText(contact: ContactProfile): string {
  const companies = (contact.companies ?? []).map(({ name }) => name).join(', ')
  const links = contactLinks(contact).map(({ kind, label, value, href }) =>
    `${label}: ${kind === 'linkedin' || kind === 'website' ? href || value : value}`)
  return joined(
    '\n',
    contact.display_name || contact.email,
    contactRoleLine(contact),
    joined(' · ', companies, contact.location),
    ...links,
  )
}

const joined = (by: string, ...parts: (string | null | undefined)[]) => parts.filter(Boolean).join(by)

const withoutScheme = (url: string) => url.replace(/^https?:\/\/(?:www\.)?/i, '')

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
