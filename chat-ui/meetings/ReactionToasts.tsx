import { useEffect, useEffectEvent, useState } from 'react'
import { reactionLifetimeMs, type MeetingReaction } from '../../chat-core/meetings/signals.ts'
import { Column } from '../kit/index.ts'
import styles from './ReactionToasts.module.css'

const TICK_MS = 500
const MOST = 6
const FADE_MS = reactionLifetimeMs / 2

/** What people have just reacted with, over the pictures. */
export function ReactionToasts({ reactions, onPrune }: {
  reactions: readonly MeetingReaction[]
  onPrune: (now: number) => void
}) {
  const [now, setNow] = useState(Date.now)
  const isShown = reactions.length > 0
  const tick = useEffectEvent(() => {
    setNow(Date.now())
    onPrune(Date.now())
  })
  useEffect(() => {
    if (!isShown) return
    const timer = setInterval(() => tick(), TICK_MS)
    return () => clearInterval(timer)
  }, [isShown])
  return (
    <Column gap={6} align="center">
      {reactions.slice(-MOST).map(({ key, emoji, name, at }) => (
        <span key={key} className={styles.toast} style={{ opacity: reactionOpacity(at, now) }}>
          <span className={styles.emoji}>{emoji}</span> {name}
        </span>
      ))}
    </Column>
  )
}

/** Opaque for half of its life, then it fades out. */
export const reactionOpacity = (at: number, now: number) =>
  Math.max(0, 1 - Math.max(0, now - at - FADE_MS) / FADE_MS)
