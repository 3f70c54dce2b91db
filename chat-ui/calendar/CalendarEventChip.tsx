import type { CSSProperties } from 'react'
import type { CalendarEvent } from '../../chat-core/api/calendar.ts'
import { awaitsMyAnswer, calendarEventKey, isCancelled } from '../../chat-core/calendar/events.ts'
import { eventTimeText, eventTitle } from '../../chat-core/calendar/texts.ts'
import { classes, Pressable, Text } from '../kit/index.ts'
import styles from './CalendarEventChip.module.css'

export type OpenEvent = (event: CalendarEvent) => void

export function CalendarEventChip({ event, me, onPress, compact, hours, style }: {
  event: CalendarEvent
  me: string
  onPress: OpenEvent
  compact?: boolean
  /** Stand before the title, where the place of the chip doesn't tell them. */
  hours?: string
  style?: CSSProperties
}) {
  const [title, time] = [eventTitle(event), eventTimeText(event)]
  const look = isCancelled(event) ? styles.cancelled : awaitsMyAnswer(event, me) ? styles.awaiting : null
  return (
    <Pressable
      className={classes(styles.chip, compact && styles.compact, hours && styles.early, look)}
      style={style}
      aria-label={`${title}, ${time}`}
      title={compact ? `${title}, ${time}` : undefined}
      onPress={() => onPress(event)}
    >
      <Text as="div" lines={compact ? 1 : 2} className={styles.title}>{hours && `${hours} `}{title}</Text>
      {!compact && <Text as="div" size="meta" lines={1}>{time}</Text>}
    </Pressable>
  )
}

export function CalendarAllDayRow({ events, me, onOpen }: {
  events: readonly CalendarEvent[]
  me: string
  onOpen: OpenEvent
}) {
  if (events.length === 0) return null
  return (
    <div className={styles.allDay}>
      {events.map(event => (
        <CalendarEventChip key={calendarEventKey(event)} compact event={event} me={me} onPress={onOpen} />
      ))}
    </div>
  )
}
