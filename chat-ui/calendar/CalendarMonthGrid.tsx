import { memo, useMemo, useState, type KeyboardEvent } from 'react'
import { calendarAddDays, calendarWeekStart } from '../../common/calendarDays.ts'
import type { CalendarEvent } from '../../chat-core/api/calendar.ts'
import { awaitsMyAnswer, calendarEventKey, calendarEventsByDay } from '../../chat-core/calendar/events.ts'
import { longDateText, weekdayShortNames } from '../../chat-core/calendar/texts.ts'
import { calendarMonthStart } from '../../chat-core/calendar/windows.ts'
import { classes, Pressable, ScrollArea } from '../kit/index.ts'
import styles from './CalendarMonthGrid.module.css'
import { DayNumber } from './DayNumber.tsx'

const DAYS = 42
/** How far each key leads. */
const STEPS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 }

export function CalendarMonthGrid({ anchor, events, me, today, onPickDay }: {
  anchor: string
  events: readonly CalendarEvent[]
  me: string
  today: string
  onPickDay: (day: string) => void
}) {
  const first = calendarWeekStart(calendarMonthStart(anchor))
  const days = useMemo(() => Array.from({ length: DAYS }, (_, index) => calendarAddDays(first, index)), [first])
  const byDay = useMemo(
    () => calendarEventsByDay(events, { from: first, to: calendarAddDays(first, DAYS - 1) }),
    [events, first],
  )
  // One Tab leads in and out; arrows walk the days.
  const [visited, setVisited] = useState(anchor)
  const reachable = days.includes(visited) ? visited : anchor
  function walk(event: KeyboardEvent<HTMLElement>) {
    const step = Object.hasOwn(STEPS, event.key) ? STEPS[event.key]! : 0
    const next = days.indexOf(reachable) + step
    if (!step || !days[next]) return
    event.preventDefault()
    setVisited(days[next])
    event.currentTarget.querySelectorAll('button')[next]?.focus()
  }
  return (
    <ScrollArea className={styles.month}>
      <div className={styles.week} aria-hidden>
        {weekdayShortNames.map(name => <span key={name} className={styles.weekday}>{name}</span>)}
      </div>
      <div className={styles.days} role="group" aria-label="Dager" onKeyDown={walk}>
        {days.map(day => (
          <Day
            key={day}
            day={day}
            events={byDay.get(day) ?? none}
            me={me}
            isToday={day === today}
            isOutside={day.slice(0, 7) !== anchor.slice(0, 7)}
            isReachable={day === reachable}
            onPick={onPickDay}
          />
        ))}
      </div>
    </ScrollArea>
  )
}

const none: readonly CalendarEvent[] = []

const Day = memo(function Day({ day, events, me, isToday, isOutside, isReachable, onPick }: {
  day: string
  events: readonly CalendarEvent[]
  me: string
  isToday: boolean
  isOutside: boolean
  isReachable: boolean
  onPick: (day: string) => void
}) {
  const isUnanswered = events.some(event => awaitsMyAnswer(event, me))
  return (
    <Pressable
      className={classes(styles.day, isOutside && styles.outside)}
      aria-label={`${longDateText(day)}, ${events.length} hendelser`}
      aria-description={isUnanswered ? 'ubesvart' : undefined}
      aria-current={isToday ? 'date' : undefined}
      tabIndex={isReachable ? 0 : -1}
      onPress={() => onPick(day)}
    >
      <DayNumber day={day} mark={isToday && 'strong'} />
      <span className={styles.dots}>
        {events.slice(0, 4).map(event => (
          <span
            key={calendarEventKey(event)}
            className={classes(styles.dot, awaitsMyAnswer(event, me) && styles.awaiting)}
          />
        ))}
      </span>
      {isUnanswered && <span className={styles.unanswered}>ubesvart</span>}
    </Pressable>
  )
})
