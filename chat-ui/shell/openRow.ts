import { useState } from 'react'
import type { Conversation, ConversationRef } from '../../chat-core/api/types.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { useChat } from '../stores.tsx'

/**
 * The row of the open conversation, as it was listed last. One that moves to another company is in no list for a moment,
 * and whoever is writing there goes on.
 */
export function useOpenRow(ref: ConversationRef): Conversation | undefined {
  const listed = useChat(state => findRow(state.conversations, ref))
  const [last, setLast] = useState(listed)
  if (listed && listed !== last) setLast(listed)
  return listed ?? last
}
