import { isOnItsWay } from '../../chat-core/attachments/queue.ts'
import type { Stores } from '../stores.tsx'

/** Signs the open account out, and asks first when something would be lost with it. */
export function signOut(stores: Stores): void {
  if (countUnsent(stores) > 0) stores.shell.getState().show({ kind: 'signOut' })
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
  return pending.length + attachments.getState().items.filter(isOnItsWay).length + countOwnDrafts()
}
