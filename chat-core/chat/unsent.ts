import type { ConversationRef } from '../api/types.ts'
import type { FailurePlace } from '../notices/failures.ts'
import { findRow } from './rows.ts'
import type { ChatState } from './state.ts'
import { conversationTitle } from './titles.ts'

/** Where an open conversation shows what of it couldn't be sent. */
export const unsentPlace = (ref: ConversationRef) => `unsent ${ref}`

export const unsentTo = ({ conversations, me }: Pick<ChatState, 'conversations' | 'me'>, ref: ConversationRef): FailurePlace => ({
  place: unsentPlace(ref),
  about: conversationTitle(findRow(conversations, ref) ?? { conversation_id: ref }, me),
  done: 'sendt',
})
