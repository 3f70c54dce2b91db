import { calendarAddDays, calendarWeekStart } from '../../common/calendarDays.ts'
import type { CalendarEvent } from '../../chat-core/api/calendar.ts'
import { awaitsMyAnswer, calendarEventKey, calendarEventsOnDay } from '../../chat-core/calendar/events.ts'
import { dayNumber, longDateText, weekdayShort } from '../../chat-core/calendar/texts.ts'
import { classes, EmptyText, Pressable, ScrollArea } from '../kit/index.ts'
import { CalendarEventChip, type OpenEvent } from './CalendarEventChip.tsx'
import styles from './CalendarDayList.module.css'
import { DayNumber } from './DayNumber.tsx'

export function CalendarDayList({ day, events, me, onOpen, emptyText = 'Ingen hendelser denne dagen.' }: {
  day: string
  events: readonly CalendarEvent[]
  me: string
  onOpen: OpenEvent
  emptyText?: string
}) {
  const here = calendarEventsOnDay(events, day)
  return (
    <ScrollArea className={styles.list}>
      <h2 className={styles.heading}>{weekdayShort(day).toUpperCase()} {dayNumber(day)}.</h2>
      {here.length === 0 && <EmptyText text={emptyText} />}
      {here.map(event => <CalendarEventChip key={calendarEventKey(event)} event={event} me={me} onPress={onOpen} />)}
    </ScrollArea>
  )
}

/** The days of a week, where there is no room for its hours. */
export function CalendarWeekStrip({ anchor, events, me, today, onPickDay }: {
  anchor: string
  events: readonly CalendarEvent[]
  me: string
  today: string
  onPickDay: (day: string) => void
}) {
  const monday = calendarWeekStart(anchor)
  return (
    <div className={styles.strip}>
      {[0, 1, 2, 3, 4, 5, 6].map(offset => {
        const day = calendarAddDays(monday, offset)
        const here = calendarEventsOnDay(events, day)
        const isAwaiting = here.some(event => awaitsMyAnswer(event, me))
        return (
          <Pressable
            key={day}
            className={styles.day}
            aria-label={longDateText(day)}
            aria-pressed={day === anchor}
            aria-current={day === today ? 'date' : undefined}
            onPress={() => onPickDay(day)}
          >
            <span>{weekdayShort(day)}</span>
            <DayNumber day={day} mark={day === anchor ? 'strong' : day === today && 'soft'} />
            <span className={classes(styles.dot, here.length > 0 && styles.busy, isAwaiting && styles.awaiting)} />
          </Pressable>
        )
      })}
    </div>
  )
}
