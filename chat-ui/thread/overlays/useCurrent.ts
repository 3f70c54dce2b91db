import type { Message } from '../../../chat-core/api/types.ts'
import { findMessage } from '../../../chat-core/chat/merging.ts'
import { useChat } from '../../stores.tsx'

/** The message as it is now: others react and edit while a sheet about it is open. */
export function useCurrent(message: Message): Message {
  return useChat(state => findMessage(state.thread?.messages ?? [], message.message_seq) ?? message)
}
