import { createStore } from 'zustand/vanilla'
import { onAccountChange } from '../chat/accountChange.ts'
import { keepHalfWritten } from '../chat/halfWritten.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import type { NoticeStore } from '../notices/notices.ts'
import type { ChatCache } from '../storage/chatCache.ts'
import { createChangeQueue } from './changeQueue.ts'
import { createList } from './list.ts'
import type { Line } from './sending.ts'
import { emptyMail, type MailState, type MailStore } from './state.ts'
import { createThreads } from './threads.ts'
import { createWriting } from './writing.ts'

const NOTICE_MS = 5000

type World = { cache: ChatCache; notices: NoticeStore; clock?: Clock }

/** The mail of the open account: one folder, the thread that is read, and the mail that is written. */
export function createMailStore(chat: ChatStore, { cache, notices, clock = systemClock }: World): MailStore {
  let changes = createChangeQueue()
  let mails: Pick<ReturnType<typeof createWriting>, 'halfWritten' | 'takeBack'>
  const store = createStore<MailState>()((set, get) => {
    const line: Line = {
      isOffline: () => chat.getState().offline,
      onLost: lost => chat.subscribe(({ offline }, before) => offline && !before.offline && lost()),
    }
    const world = { get, set, chat: chat.getState, cache, clock, line, notices, changes: () => changes }
    const { stop, ...list } = createList(world)
    const { halfWritten, putAside, takeBack, ...writing } = createWriting(world)
    mails = { halfWritten, takeBack }
    const closed = { compose: null, writing: null, discarding: null, sending: false }
    return {
      ...emptyMail,
      ...list,
      ...createThreads(world),
      ...writing,

      leave() {
        putAside()
        get().close()
        set({ ...closed, selected: [], drawerOpen: false })
      },
      back() {
        const { activeThread, compose, drawerOpen, selected } = get()
        if (compose) {
          putAside()
          set(closed)
        } else if (drawerOpen) set({ drawerOpen: false })
        else if (selected.length > 0) set({ selected: [] })
        else if (activeThread) get().close()
        else return false
        return true
      },
      toggleSelect(id) {
        const { selected } = get()
        set({ selected: selected.includes(id) ? selected.filter(one => one !== id) : [...selected, id] })
      },
      clearSelection: () => set({ selected: [] }),
      setDrawer: drawerOpen => set({ drawerOpen }),
      dismissNotice: () => set({ notice: null }),
      reset() {
        putAside()
        stop()
        changes = createChangeQueue()
        set(emptyMail)
      },
    }
  })
  let timer: unknown
  store.subscribe(({ notice }, before) => {
    if (notice === before.notice) return
    clock.clearTimeout(timer)
    if (notice) timer = clock.setTimeout(() => store.getState().dismissNotice(), NOTICE_MS)
  })
  onAccountChange(chat, () => store.getState().reset())
  keepHalfWritten(chat, { cache, clock }, { name: 'mail', store, read: mails!.halfWritten, restore: mails!.takeBack })
  return store
}
