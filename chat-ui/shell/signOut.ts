import { isLoneRecording, isOnItsWay } from '../../chat-core/attachments/items.ts'
import { sameAccount } from '../../chat-core/chat/accountChange.ts'
import { halfWrittenKey } from '../../chat-core/storage/chatCache.ts'
import type { Stores } from '../stores.tsx'

/** Signs the open account out, and asks first when something would be lost with it. */
export async function signOut(stores: Stores): Promise<void> {
  const { cache, chat, shell } = stores
  const isSameAccount = sameAccount(chat.getState)
  const halfWritten = await cache.chatCacheFor(chat.getState().session)?.keys(halfWrittenKey(''))
  if (!isSameAccount()) return
  const isWriting = Boolean(halfWritten?.length)
  if (isWriting || countUnsent(stores) > 0) shell.getState().show({ kind: 'signOut', isWriting })
  else leaveAccount(stores)
}

export function leaveAccount({ chat, shell }: Stores): void {
  // Whoever signs in next wants to see the conversations.
  shell.getState().closeMenus()
  void chat.getState().signOut()
}

/** Messages, files and drafts that only this device has. */
export function countUnsent({ attachments, chat }: Stores): number {
  const { countOwnDrafts, pending } = chat.getState()
  const files = attachments.getState().items.filter(item => isOnItsWay(item) || isLoneRecording(item))
  return pending.length + files.length + countOwnDrafts()
}
