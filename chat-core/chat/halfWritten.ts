import type { StoreApi } from 'zustand/vanilla'
import { accountId } from '../../common/account.ts'
import { systemClock, type Clock } from '../clock.ts'
import { halfWrittenKey, type ChatCache } from '../storage/chatCache.ts'
import { sameValue } from '../values.ts'
import { onAccountChange } from './accountChange.ts'
import type { ChatStore } from './state.ts'

/** The words of this time are lost when the app ends at once. */
const KEEP_PAUSE_MS = 200
/** Keeping a long text, such as an answer above a quoted mail, takes no more than this share of the time. */
const LARGEST_SHARE = 0.01
/** One slow moment of the machine says little about the text. */
const LONGEST_PAUSE_MS = 3000

type HalfWritten<Text> = {
  /** Names the feature in the database. */
  name: string
  /** Tells by its changes when to look. */
  store: Pick<StoreApi<unknown>, 'subscribe'>
  /** What would be lost of an account, open or not; null when nothing would. */
  read(account: string): Text | null
  /** Takes back what the last run left behind. It is only called while `read` answers null. */
  restore(account: string, text: Text): void
}

/**
 * Keeps what somebody has half-written in a feature beside the drafts of the chat, so that it is there again after a
 * restart. It goes with the account, and as soon as the feature doesn't have it any more.
 *
 * Answers how to keep it at once: for what must be known after a restart before it may leave this machine.
 */
export function keepHalfWritten<Text>(
  chat: ChatStore,
  { cache, clock = systemClock }: { cache: Pick<ChatCache, 'chatCacheFor'>; clock?: Clock },
  { name, store, read, restore }: HalfWritten<Text>,
): () => Promise<void> {
  const key = halfWrittenKey(name)
  /** What the database has, by account. One that isn't here hasn't been asked for yet. */
  const kept = new Map<string, Text | null>()
  let isWaiting = false
  let pause = KEEP_PAUSE_MS

  async function keep(): Promise<void> {
    const began = performance.now()
    const writes: (Promise<void> | undefined)[] = []
    // What was sent from an account may arrive while another one is open.
    for (const session of chat.getState().accounts) {
      const account = accountId(session)
      if (!kept.has(account)) continue
      const text = read(account)
      if (sameValue(kept.get(account), text)) continue
      kept.set(account, text)
      const database = cache.chatCacheFor(session)
      writes.push(text === null ? database?.remove(key) : database?.set(key, text))
    }
    pause = Math.min(LONGEST_PAUSE_MS, Math.max(KEEP_PAUSE_MS, (performance.now() - began) / LARGEST_SHARE))
    await Promise.all(writes)
  }
  function keepSoon(): void {
    if (isWaiting) return
    isWaiting = true
    clock.setTimeout(() => {
      isWaiting = false
      void keep()
    }, pause)
  }

  async function load(): Promise<void> {
    const { accounts, session } = chat.getState()
    const signedIn = new Set(accounts.map(accountId))
    for (const account of kept.keys()) if (!signedIn.has(account)) kept.delete(account)
    if (!session || kept.has(accountId(session))) return
    const account = accountId(session)
    // The list of conversations is read first: somebody waits for it.
    await Promise.resolve()
    const text = (await cache.chatCacheFor(session)?.get(key)) as Text | null | undefined
    if (!chat.getState().accounts.some(one => accountId(one) === account)) return
    kept.set(account, text ?? null)
    if (text && read(account) === null) restore(account, text)
    else keepSoon()
  }

  store.subscribe(keepSoon)
  onAccountChange(chat, () => void load())
  void load()
  return keep
}
