import { createContext, use, type ReactNode } from 'react'
import type { MeetingAccount } from '../../chat-core/meetings/account.ts'
import type { CallsStore } from '../../chat-core/meetings/callsStore.ts'
import type { MeetingsStore } from '../../chat-core/meetings/meetingsStore.ts'

/** All that the screen of a running meeting reads: it is also shown in a window that has no chats. */
export type MeetingStores = { account: MeetingAccount; calls: CallsStore; meetings: MeetingsStore }

const MeetingStoresContext = createContext<MeetingStores | null>(null)

export function MeetingStoresProvider({ stores, children }: { stores: MeetingStores; children: ReactNode }) {
  return <MeetingStoresContext value={stores}>{children}</MeetingStoresContext>
}

export function useMeetingStores(): MeetingStores {
  const stores = use(MeetingStoresContext)
  if (!stores) throw new Error('No meeting stores above this component')
  return stores
}
