import { ASSISTANT_EMAIL } from '../../../common/settings.ts'
import { Refusal } from '../../core/answers.ts'
import type { Conversation } from '../../core/conversations.ts'
import type { Core } from '../../core/core.ts'

/** An agent writes only where its owner may, and in no secure conversation. */
export function requirePlace({ conversations }: Core, owner: string, company: string, id: string): void {
  const seat = conversations.seat(owner, company, id)
  if (!conversations.mayPost(seat)) throw new Refusal(403, 'Bare eiere kan skrive i denne samtalen.')
  if (conversations.isSecure(seat.conversation)) {
    throw new Refusal(400, 'En agent kan ikke lese eller skrive i en sikker samtale.')
  }
}

/** Whoever writes has to be there, and where only owners write, be one. */
export function seatNuvra({ conversations, db }: Core, conversation: Conversation): void {
  // Two people stay among themselves: she comes in only to write.
  if (conversation.kind === 'direct') return
  conversations.addMembers(conversation, [ASSISTANT_EMAIL])
  const role = conversation.posting_policy === 'owners' ? 'owner' : 'member'
  db.run('UPDATE members SET role = ? WHERE conversation_id = ? AND email = ?', role, conversation.id, ASSISTANT_EMAIL)
}

/** Answers the message's number. */
export function writeAsNuvra({ conversations, db, messages }: Core, id: string, body: string): number {
  const { company, kind } = conversations.find(id)!
  return db.transaction(() => {
    const isVisit = kind === 'direct'
    if (isVisit) db.run('INSERT OR IGNORE INTO members (conversation_id, email) VALUES (?, ?)', id, ASSISTANT_EMAIL)
    const { message_seq: seq } = messages.post(ASSISTANT_EMAIL, company, id, { body })
    if (isVisit) db.run('DELETE FROM members WHERE conversation_id = ? AND email = ?', id, ASSISTANT_EMAIL)
    return seq
  })
}
