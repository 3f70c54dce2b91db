/** What waits for the person, counted without the assistant. */
import type { Conversation } from '../api/types.ts'
import { mentionUnreadCount } from '../chat/mentions.ts'
import { enoughToSummarize, mayBeTold } from './catchUp.ts'

export type UnreadRoom = { conversation: Conversation; unread: number; mentions: number }

export type UnreadDigest = {
  unreadTotal: number
  mentionTotal: number
  /** Those with unread messages: first where the person is mentioned, then where most is new. */
  rooms: UnreadRoom[]
  /** At most three that the person may want to go on with: drafts, and where they wrote last. */
  resume: Conversation[]
  /** No conversation has ever had a message. */
  firstRun: boolean
}

const mostResumed = 3
const mostBusy = 3

export function buildUnreadDigest(conversations: readonly Conversation[], me: string): UnreadDigest {
  const rows = conversations.filter(row => !row.archived)
  const rooms = rows
    .filter(row => unreadOf(row) > 0)
    .map(row => ({ conversation: row, unread: unreadOf(row), mentions: mentionUnreadCount(row, me) }))
    .sort((a, b) =>
      b.mentions - a.mentions || b.unread - a.unread || lastActivityAt(b.conversation) - lastActivityAt(a.conversation))
  return {
    unreadTotal: sum(rooms.map(room => room.unread)),
    mentionTotal: sum(rooms.map(room => room.mentions)),
    rooms,
    resume: rows
      .filter(row => draftTextOf(row) || (isMine(row, me) && unreadOf(row) === 0))
      .sort((a, b) =>
        Number(draftTextOf(b) !== '') - Number(draftTextOf(a) !== '') || lastActivityAt(b) - lastActivityAt(a))
      .slice(0, mostResumed),
    firstRun: rows.every(row => !row.last_message_seq),
  }
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)
const unreadOf = (row: Conversation) => Math.max(0, row.unread_count ?? 0)
const isMine = (row: Conversation, me: string) => row.last_message_by?.toLowerCase() === me.toLowerCase()
const lastActivityAt = (row: Conversation) => Date.parse(row.last_message_at || row.updated_at || '') || 0

export const draftTextOf = (row: Conversation) => row.draft?.text?.trim() ?? ''

/** "12 uleste meldinger i Drift, Vaktlag og 2 andre samtaler"; '' when nothing is unread. */
export function unreadDigestText({ unreadTotal, rooms }: UnreadDigest): string {
  if (unreadTotal === 0) return ''
  const names = rooms
    .slice(0, 2)
    .map(({ conversation: { display_title: shown, title } }) => shown || title || 'en samtale')
  const others = rooms.length - names.length
  if (others > 0) names.push(others === 1 ? '1 annen samtale' : `${others} andre samtaler`)
  const last = names.pop()
  const list = names.length > 0 ? `${names.join(', ')} og ${last}` : last
  return `${unreadTotal === 1 ? '1 ulest melding' : `${unreadTotal} uleste meldinger`} i ${list}`
}

/** Where a summary saves time. */
export const busyRooms = ({ rooms }: UnreadDigest): UnreadRoom[] =>
  rooms
    .filter(({ conversation, unread }) => mayBeTold(conversation) && unread >= enoughToSummarize)
    .slice(0, mostBusy)
