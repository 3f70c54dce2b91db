/** Cards and posts that somebody has written into a message, as JSON in a fence. */
import { isCardLanguage, type MessagePart } from '../text/markup.ts'
import { isRecord } from '../values.ts'
import { sanitizeCard, type Card } from './card.ts'
import type { Presentation } from './presentation.ts'
import { sanitizeSocialPost, type SocialPostEmbed } from './socialPost.ts'

export const parseAuthoredCard = (code: string, baseUrl: string): Card | null =>
  sanitizeCard(recordIn(code), baseUrl, 'authored')

export const parseSocialPost = (code: string): SocialPostEmbed | null =>
  sanitizeSocialPost(recordIn(code)?.socialPost)

/** The report, when a message is nothing but one. */
export function presentationOfFencedBody(parts: readonly MessagePart[], baseUrl: string): Presentation | null {
  const [part] = parts
  if (parts.length !== 1 || part?.kind !== 'code' || !isCardLanguage(part.language)) return null
  return parseAuthoredCard(part.code, baseUrl)?.presentation ?? null
}

const MOST_LETTERS = 20_000

function recordIn(code: string) {
  const text = code.trim()
  if (!text.startsWith('{') || text.length > MOST_LETTERS) return null
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : null
  } catch {
    // Half-written, or another language under this name.
    return null
  }
}
