import { LINK_SCHEME } from '../../common/settings.ts'
import { sameEnvironment } from './environments.ts'
import type { ConversationRef } from './types.ts'

/** Splits `<company>:<id>`. A text without a company takes the default one. */
export function parseRef(text: string, defaultCompany = ''): { company: string; id: string } {
  const colon = text.indexOf(':')
  return colon > 0
    ? { company: text.slice(0, colon), id: text.slice(colon + 1) }
    : { company: defaultCompany, id: text }
}

export const isRef = (text: string): text is ConversationRef => parseRef(text).company !== ''

/** An id that already names its company keeps it. */
export function makeRef(company: string, id: string): ConversationRef {
  const ref = parseRef(id, company)
  if (!ref.company || !ref.id) throw new Error('Selskap og samtale kreves')
  return `${ref.company}:${ref.id}`
}

/** The web address of a conversation, or of one message in it. */
export function buildConversationLink(baseUrl: string, ref: ConversationRef, seq?: number): string {
  const { company } = parseRef(ref)
  if (!company) throw new Error('Selskapskontekst mangler')
  const link = new URL('/meldinger', baseUrl)
  if (company !== 'direct') {
    link.searchParams.set('client', company)
    link.searchParams.set('scope', `company:${company}`)
  }
  link.searchParams.set('doc', ref)
  if (isMessageSeq(seq)) link.searchParams.set('msg', String(seq))
  return link.href
}

/** Reads such an address, or the app's own `meldinger` link; null for any other. */
export function parseConversationLink(link: string, baseUrl: string): { ref: ConversationRef; seq?: number } | null {
  if (!URL.canParse(link)) return null
  const url = new URL(link)
  const isOurs = url.protocol === `${LINK_SCHEME}:`
    ? url.hostname === 'meldinger'
    : url.pathname === '/meldinger' && sameEnvironment(link, baseUrl)
  if (!isOurs) return null
  const { company, id } = parseRef(url.searchParams.get('doc') ?? '', url.searchParams.get('client') ?? '')
  if (!company || !id) return null
  const seq = Number(url.searchParams.get('msg'))
  return isMessageSeq(seq) ? { ref: makeRef(company, id), seq } : { ref: makeRef(company, id) }
}

function isMessageSeq(seq: number | undefined): seq is number {
  return Number.isSafeInteger(seq) && seq! > 0
}
