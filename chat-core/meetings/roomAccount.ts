import { createStore, type StoreApi } from 'zustand/vanilla'
import type { RoomHandoff } from '../../common/records.ts'
import { ApiClient, clientForSession } from '../api/client.ts'
import { listMembers } from '../api/teamChat.ts'
import { loadDirectoryAcrossCompanies } from '../text/people.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { AccountView } from './account.ts'

export type RoomAccount = StoreApi<AccountView & {
  /** Takes over the account for which the desktop process has opened the room. */
  adopt(handoff: RoomHandoff): void
}>

/** Whoever sits in the meeting window, which has no chats and no sign-in. The desktop process makes their calls. */
export function createRoomAccount(): RoomAccount {
  return createStore((set, get) => ({
    accounts: [],
    adoption: 0,
    client: new ApiClient(),
    companies: [],
    company: '',
    conversations: [],
    directory: [],
    me: '',
    session: null,

    adopt({ account, call }) {
      const session = { ...account, cookie: '', createdAt: new Date().toISOString() }
      set(({ adoption }) => ({
        adoption: adoption + 1,
        client: clientForSession(session),
        company: call.company,
        directory: [],
        me: account.me,
        session,
      }))
    },

    /** The colleagues in the meeting's company: nobody else can be rung into it. */
    async loadDirectory() {
      const { client, company, me, session } = get()
      if (!session) return
      const isCurrent = sameAccount(get)
      const directory = await loadDirectoryAcrossCompanies(
        [{ slug: company, name: '' }],
        me,
        async slug => ({ members: await listMembers(client.forCompany(slug)) }),
        (companies, fetch) => Promise.all(companies.map(fetch)),
      )
      if (isCurrent()) set({ directory })
    },

    async switchAccount() {},
  }))
}
