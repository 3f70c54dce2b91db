import type { Message } from '../api/types.ts'
import { quotedText } from './markup.ts'

export const UNREADABLE_MESSAGE = 'Kan ikke lese meldingen på denne enheten'

/** What stands in place of a message's text that can't be read here, or not any more. */
export const missingText = ({ deleted, unreadable }: Message): string | null =>
  deleted ? 'Meldingen er slettet' : unreadable ? UNREADABLE_MESSAGE : null

/** A message in one line, where it is answered. */
export const answeredText = (message: Message): string =>
  missingText(message) ?? (quotedText(message.body) || '📎 Vedlegg')
