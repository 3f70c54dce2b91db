/*
 * Draws one search hit as a pressable row: an avatar, a heading with the time, and up to two lines
 * of the snippet with the query marked. The list that renders it says which row is active, and a
 * press hands the whole hit back to that list. What the heading says depends on whether the
 * conversation is already given.
 */
import type { SearchHit } from '../../chat-core/search/messageSearch.ts'
import { formatListTime } from '../../chat-core/text/dates.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { Icon } from '../icons/index.ts'
import { classes, Pressable, Text, useCursorRow } from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import { Highlighted } from '../people/Highlighted.tsx'
import { useToday } from '../useToday.ts'
import styles from './search.module.css'

/** A message that a search has found. `inThread`: all of them are from the same conversation. */
export function MessageHitRow({ hit, query, inThread, active = false, onPress }: {
  hit: SearchHit
  query: string
  inThread?: boolean
  active?: boolean
  onPress: (hit: SearchHit) => void
}) {
  const today = useToday()
  const row = useCursorRow(active)
  const { conversation_title: title, created_at: time, local, sender_email: email = '', snippet = '' } = hit
  const sender = displayNameFromEmail(email)
  // Within one conversation the title would be the same on each row, so the sender takes the
  // heading instead. Elsewhere the title stands there and the sender goes in front of the snippet.
  // Without a title the sender moves up too, and the prefix is dropped so that the name isn't
  // shown twice.
  const place = inThread ? undefined : title
  return (
    <Pressable ref={row} className={classes(styles.hit, active && styles.active)} onPress={() => onPress(hit)}>
      <Avatar email={email} name={sender} size={40} />
      <span className={styles.words}>
        <span className={styles.line}>
          <Text lines={1} weight="600" size="secondary" className={styles.place}>{place ?? sender}</Text>
          {local && <Icon name="lock" size={12} />}{' '}
          <Text size="meta" tone="muted" className={styles.time}>{formatListTime(time, today)}</Text>
        </span>{' '}
        <Text as="div" lines={2} size="secondary" tone="muted" className={styles.snippet}>
          {place && `${sender}: `}
          <Highlighted text={snippet} query={query} />
        </Text>
      </span>
    </Pressable>
  )
}
