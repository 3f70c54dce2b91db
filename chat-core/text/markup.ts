/**
 * The small markup of chat messages. Whatever draws, copies or previews a message reads it here, so that the same text
 * means the same thing everywhere.
 */
import { LINK_SCHEME } from '../../common/settings.ts'
import { locationOrContactPreview } from './contactCard.ts'
import { firstLink, withoutTrailingPunctuation } from './links.ts'

/** Tokens are flat: markers and links inside a marked piece stay as they were written. */
export type InlineToken =
  | { kind: 'text' | MarkKind; text: string }
  | { kind: 'link'; text: string; url: string }
  /** `text` is "@" with the address as written, `email` the address in lower case. */
  | { kind: 'mention'; text: string; email: string }

type MarkKind = 'bold' | 'italic' | 'strike' | 'spoiler' | 'code'

export type MessagePart = { kind: 'text'; text: string } | { kind: 'code'; code: string; language?: string }

/** In the order in which they are tried: `**` before `*`. */
const MARKS: readonly [marker: string, kind: MarkKind][] = [
  ['**', 'bold'],
  ['__', 'italic'],
  ['~~', 'strike'],
  ['||', 'spoiler'],
  ['`', 'code'],
  ['*', 'italic'],
]

const LINK = new RegExp(`(?:https?://|${LINK_SCHEME}(?:-dev|-prod)?://|www\\.)[^\\s<>"'«»]+`, 'y')
const MENTION = /@([a-z\d._%+-]+@[a-z\d.-]+\.[a-z]{2,})/iy
const OPENS_AFTER = /[\s([{"'«]/
const LINK_AFTER = /[\s(["'«]/
const CLOSES_BEFORE = /[\s.,;:!?)\]}"'»]/

export function tokenizeInlineMarkup(text: string): InlineToken[] {
  const tokens: InlineToken[] = []
  const closings = new Map<string, { from: number; at: number }>()
  let plainFrom = 0
  let at = 0
  const add = (token: InlineToken, length: number) => {
    if (at > plainFrom) tokens.push({ kind: 'text', text: text.slice(plainFrom, at) })
    tokens.push(token)
    at += length
    plainFrom = at
  }

  while (at < text.length) {
    const before = text[at - 1]
    const opens = before === undefined || OPENS_AFTER.test(before)
    const link = before === undefined || LINK_AFTER.test(before) ? linkAt(text, at) : ''
    if (link) {
      add({ kind: 'link', text: link, url: link.startsWith('www.') ? `https://${link}` : link }, link.length)
      continue
    }
    const email = opens && text[at] === '@' ? matchAt(MENTION, text, at)?.[1] : undefined
    if (email) {
      add({ kind: 'mention', text: `@${email}`, email: email.toLowerCase() }, email.length + 1)
      continue
    }
    const marked = opens ? markedAt(text, at, closings) : null
    if (marked) add(marked.token, marked.length)
    else at += 1
  }
  if (at > plainFrom) tokens.push({ kind: 'text', text: text.slice(plainFrom) })
  return tokens
}

function linkAt(text: string, at: number): string {
  if (!'hvw'.includes(text[at]!)) return ''
  return withoutTrailingPunctuation(matchAt(LINK, text, at)?.[0] ?? '')
}

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at
  return pattern.exec(text)
}

type Closings = Map<string, { from: number; at: number }>

function markedAt(text: string, at: number, closings: Closings): { token: InlineToken; length: number } | null {
  for (const [marker, kind] of MARKS) {
    if (!text.startsWith(marker, at)) continue
    const start = at + marker.length
    const first = text[start]
    if (first === undefined || first === marker[0] || /\s/.test(first)) continue
    const end = closingAfter(text, marker, start + 1, closings)
    if (end < 0) continue
    const lineEnd = kind === 'code' ? -1 : text.indexOf('\n', start)
    if (lineEnd >= 0 && lineEnd < end) continue
    return { token: { kind, text: text.slice(start, end) }, length: end + marker.length - at }
  }
  return null
}

/**
 * Where the marker closes, from this place on, or -1. What ends one piece would also end one that begins later, so the
 * last answer is remembered: a long text full of single stars is else searched to its end for each of them.
 */
function closingAfter(text: string, marker: string, from: number, closings: Closings): number {
  const known = closings.get(marker)
  if (known && known.from <= from && (known.at < 0 || known.at >= from)) return known.at
  let at = text.indexOf(marker, from)
  while (at >= 0 && !closes(text, marker, at)) at = text.indexOf(marker, at + 1)
  closings.set(marker, { from, at })
  return at
}

function closes(text: string, marker: string, at: number): boolean {
  const before = text[at - 1]!
  const after = text[at + marker.length]
  return before !== marker[0] && !/\s/.test(before) && (after === undefined || CLOSES_BEFORE.test(after))
}

/**
 * Cuts a message at its fenced code blocks. A fence that is never closed is text, and so is everything after the first
 * `most` blocks.
 */
export function splitCodeFences(body: string | null | undefined, most = Infinity): MessagePart[] {
  if (!body?.includes('```')) return body ? [{ kind: 'text', text: body }] : []
  return piecesOf(body, most).flatMap(({ lines, language }): MessagePart[] => {
    if (language !== undefined) {
      const code = lines.slice(1, -1).join('\n')
      return [language ? { kind: 'code', code, language: language.toLowerCase() } : { kind: 'code', code }]
    }
    const text = lines.join('\n')
    return text.trim() ? [{ kind: 'text', text: text.replace(/^\n+/, '').replace(/(?<!\n)\n+$/, '') }] : []
  })
}

/** Words, and fenced blocks with both their fences. Only blocks have a `language`, which may be ''. */
type Piece = { lines: string[]; language?: string }

function piecesOf(body: string, most = Infinity): Piece[] {
  const lines = body.split('\n')
  const lastFence = lines.findLastIndex(line => CLOSING_FENCE.test(line))
  const pieces: Piece[] = []
  let blocks = 0
  let wordsFrom = 0
  const endWords = (at: number) => {
    if (at > wordsFrom) pieces.push({ lines: lines.slice(wordsFrom, at) })
  }
  for (let at = 0; at < lastFence && blocks < most; at += 1) {
    const language = OPENING_FENCE.exec(lines[at]!)?.[1]
    if (language === undefined) continue
    endWords(at)
    let end = at + 1
    while (!CLOSING_FENCE.test(lines[end]!)) end += 1
    pieces.push({ lines: lines.slice(at, end + 1), language })
    blocks += 1
    at = end
    wordsFrom = end + 1
  }
  endWords(lines.length)
  return pieces
}

const OPENING_FENCE = /^```([a-z\d+#._-]{0,24})[ \t]*$/i
const CLOSING_FENCE = /^```[ \t]*$/

/** The first `https` address among a message's words, or ''. Those in code belong to the code. */
export const linkInMessage = (body: string): string =>
  firstLink(body.includes('```')
    ? splitCodeFences(body).map(part => (part.kind === 'text' ? part.text : '')).join('\n')
    : body)

/** The words alone; a mention keeps its address. */
export const plainTextOfMarkup = (text: string) => tokenizeInlineMarkup(text).map(token => token.text).join('')

/** A message for somewhere else: its words without their markup, and its code as it was written. */
export const textToCopy = (body: string): string =>
  piecesOf(body)
    .map(({ lines, language }) => (language === undefined ? plainTextOfMarkup(lines.join('\n')) : lines.join('\n')))
    .join('\n')

/** One line for lists and notifications. */
export function messagePreviewText(body: string): string {
  const shared = locationOrContactPreview(body)
  if (shared) return shared
  // The server cuts long texts, also in the middle of a card.
  const fence = body.lastIndexOf('```')
  const isCut = fence >= 0 && isCardLanguage(body.slice(fence + 3).split('\n', 1)[0])
  return splitCodeFences(isCut ? `${body}\n\`\`\`` : body)
    .map(part => (part.kind === 'text' ? plainTextOfMarkup(part.text) : isCardLanguage(part.language) ? 'Kort' : 'Kode'))
    .filter(text => text.trim())
    .join(' · ')
    .replace(/\s+/g, ' ')
    .trim()
}

/** A message's text where it is only quoted: cards and code are named there, and nothing else changes. */
export const quotedText = (body: string) => (body.includes('```') ? messagePreviewText(body) : body)

/** A fence in one of these holds a card and no program. */
export const isCardLanguage = (language: string | undefined) =>
  ['zelto-card', 'zeltocard', 'kort'].includes(language?.trim().toLowerCase() ?? '')

export function mentionsEmail(text: string, email: string): boolean {
  const address = email.trim().toLowerCase()
  return address !== '' && tokenizeInlineMarkup(text).some(token => token.kind === 'mention' && token.email === address)
}
