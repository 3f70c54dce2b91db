import { createStore, type StoreApi } from 'zustand/vanilla'
import { systemClock, type Clock } from '../clock.ts'

/** A short line at the bottom of the window; the newest one shows. */
export type Notice = {
  /** One notice a key: a newer one takes the place of the older. */
  key: string
  text: string
  tone: 'error' | 'info'
  /** Work is still under way: time doesn't hide the notice, and the person can't close it. */
  retrying: boolean
  /** What the person had written, and can't send any more. They may copy it. */
  unsent?: string
  /** When it was shown, in milliseconds since the epoch. */
  at: number
}

export type NoticeState = {
  /** Newest last. */
  notices: Notice[]
  /** A time to live of 0 keeps the notice until it is replaced or dismissed. */
  show(notice: Omit<Notice, 'at'>, ttlMs?: number): void
  dismiss(key: string): void
  clear(): void
}
export type NoticeStore = StoreApi<NoticeState>

export function createNoticeStore(clock: Clock = systemClock): NoticeStore {
  const timers = new Map<string, unknown>()
  const stopTimer = (key: string) => {
    clock.clearTimeout(timers.get(key))
    timers.delete(key)
  }
  return createStore<NoticeState>()((set, get) => ({
    notices: [],
    show(notice, ttlMs = 5000) {
      const { key } = notice
      stopTimer(key)
      set(state => ({ notices: [...without(state.notices, key), { ...notice, at: clock.now() }] }))
      if (!notice.retrying && ttlMs > 0) timers.set(key, clock.setTimeout(() => get().dismiss(key), ttlMs))
    },
    dismiss(key) {
      stopTimer(key)
      if (get().notices.some(notice => notice.key === key)) {
        set(state => ({ notices: without(state.notices, key) }))
      }
    },
    clear() {
      for (const key of timers.keys()) stopTimer(key)
      set({ notices: [] })
    },
  }))
}

const without = (notices: Notice[], key: string) => notices.filter(notice => notice.key !== key)
