/*
 * Writes messages as lines to copy, in the order given, with attachment names standing in where a
 * body gives no text.
 */
import type { Message } from '../api/types.ts'
import { formatClock } from './dates.ts'
import { textToCopy } from './markup.ts'
import { displayNameFromEmail } from './names.ts'

/** Several messages as plain text: a line each, with time and name. */
export const formatMessagesForCopy = (messages: readonly Message[]): string =>
  messages
    .map(message =>
      `[${formatClock(message.created_at)}] ${displayNameFromEmail(message.sender_email)}: ${textOf(message)}`)
    .join('\n')

function textOf({ attachments = [], body, deleted }: Message): string {
  // Comes first, so that neither body nor attachment names of a deleted message are copied.
  if (deleted) return 'Meldingen er slettet'
  return textToCopy(body) || attachments.map(({ name }) => `📎 ${name}`).join(', ')
}
