/** What lies over the message list and follows its scrolling, apart from the list, which must not be drawn for it. */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { createStore, type StoreApi } from 'zustand/vanilla'
import { Icon } from '../icons/index.ts'
import { classes, Pressable, type ListView } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './MessageList.module.css'
import type { MessageListRow } from './messageRows.ts'

export type ListViewStore = StoreApi<ListView>

export const createListView = (): ListViewStore => createStore<ListView>()(() => ({ fromEnd: 0, follows: true, topKey: null }))

/** So far from the newest message, a button leads back. */
const awayFrom = 320

export function ToEndButton({ view, onPress }: { view: ListViewStore; onPress: () => void }) {
  const isAway = useStore(view, state => !state.follows && state.fromEnd > awayFrom)
  return isAway && <ToEnd onPress={onPress} />
}

function ToEnd({ onPress }: { onPress: () => void }) {
  const { chat } = useStores()
  const [seenTo] = useState(() => chat.getState().thread?.messages.at(-1)?.message_seq ?? 0)
  const count = useChat(({ thread, me }) => {
    const messages = thread?.messages ?? []
    let added = 0
    for (let at = messages.length - 1; at >= 0 && messages[at]!.message_seq > seenTo; at -= 1) {
      if (messages[at]!.sender_email !== me) added += 1
    }
    return added
  })
  return (
    <Pressable className={styles.toEnd} aria-label="Til bunnen" onPress={onPress}>
      <Icon name="down" />
      {count > 0 && <span className={styles.badge}>{count > 99 ? '99+' : count}</span>}
    </Pressable>
  )
}

/** So long the day stays after the last scrolling. */
const restMs = 1200

/** The day of the topmost message, while somebody scrolls. */
export function DayLabel({ view, rows }: { view: ListViewStore; rows: readonly MessageListRow[] }) {
  const topKey = useStore(view, state => state.topKey)
  const [isMoving, setIsMoving] = useState(false)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const stop = view.subscribe((now, before) => {
      // While the list follows its end, it moves by itself.
      if (now.follows || now.fromEnd === before.fromEnd) return
      setIsMoving(true)
      clearTimeout(timer)
      timer = setTimeout(() => setIsMoving(false), restMs)
    })
    return () => {
      stop()
      clearTimeout(timer)
    }
  }, [view])
  const top = rows.find(row => row.key === topKey)
  // A separator on top says it already.
  const day = top && 'day' in top && top.type !== 'day' ? top.day : ''
  return (
    <div className={classes(styles.floating, isMoving && day && styles.moving)} aria-hidden>
      <span className={styles.pill}>{day}</span>
    </div>
  )
}
