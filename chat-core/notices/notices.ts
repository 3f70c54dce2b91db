import { createStore, type StoreApi } from 'zustand/vanilla'
import { systemClock, type Clock } from '../clock.ts'
import type { Failure } from './failures.ts'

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
  /** What it counts. */
  failures?: readonly Failure[]
  /** When it was shown, in milliseconds since the epoch. */
  at: number
}

/** What came of something that a person started and went away from. */
export type Outcome = {
  /** Where it was started, such as one card or one document. */
  place: string
  /** Tells it apart from other things that were started there: the next try takes away only what is about the same one. */
  key?: string
  /** Names whom or what it is about, for somebody who is busy with something else by now. */
  about: string
  text: string
  tone: 'error' | 'info'
  failures?: readonly Failure[]
}

export type NoticeState = {
  /** Newest last. */
  notices: Notice[]
  /** A time to live of 0 keeps the notice until it is replaced or dismissed. */
  show(notice: Omit<Notice, 'at'>, ttlMs?: number): void
  /**
   * Tells an outcome, unless its place is on the screen and says it there. What went wrong stays until it was read, or
   * tried again: whoever tells no success dismisses its key, or else the place, when the next try begins.
   */
  tell(outcome: Outcome): void
  /** This place is on the screen, and says what comes of what is started there. Answers how to leave it. */
  watch(place: string): () => void
  dismiss(key: string): void
  clear(): void
}
export type NoticeStore = StoreApi<NoticeState>

/** So long a notice stays that says more than a word. */
const READING_MS = 10_000

export function createNoticeStore(clock: Clock = systemClock): NoticeStore {
  const timers = new Map<string, unknown>()
  /** An entry for each time that a place is on the screen. */
  const watched = new Set<{ place: string }>()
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
    tell({ place, key = place, about, text, tone, failures }) {
      if ([...watched].some(one => one.place === place)) return get().dismiss(key)
      get().show({ key, text: `${about}: ${text}`, tone, retrying: false, failures }, tone === 'error' ? 0 : READING_MS)
    },
    watch(place) {
      const mine = { place }
      watched.add(mine)
      return () => void watched.delete(mine)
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
