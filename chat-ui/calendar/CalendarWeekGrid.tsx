import { memo, useMemo } from 'react'
import { calendarAddDays } from '../../common/calendarDays.ts'
import type { CalendarEvent } from '../../chat-core/api/calendar.ts'
import { calendarEventKey, calendarEventsByDay } from '../../chat-core/calendar/events.ts'
import { longDateText, weekdayShort } from '../../chat-core/calendar/texts.ts'
import { calendarViewRange } from '../../chat-core/calendar/windows.ts'
import { ScrollArea } from '../kit/index.ts'
import { CalendarAllDayRow, CalendarEventChip, type OpenEvent } from './CalendarEventChip.tsx'
import styles from './CalendarWeekGrid.module.css'
import { DayNumber } from './DayNumber.tsx'
import { calendarHourHeight, hoursFor, hoursToName, placeEvents } from './placing.ts'

export function CalendarWeekGrid({ anchor, events, me, today, onOpen }: {
  anchor: string
  events: readonly CalendarEvent[]
  me: string
  today: string
  onOpen: OpenEvent
}) {
  const { from, to } = calendarViewRange('week', anchor)
  const { allDay, timed, hours } = useMemo(() => {
    const byDay = calendarEventsByDay(events, { from, to })
    const week = [...new Set([...byDay.values()].flat())]
    return {
      allDay: week.filter(event => event.all_day),
      timed: new Map([...byDay].map(([day, here]) => [day, here.filter(event => !event.all_day)])),
      hours: hoursFor(week),
    }
  }, [events, from, to])
  const days = [0, 1, 2, 3, 4, 5, 6].map(offset => calendarAddDays(from, offset))
  return (
    <ScrollArea className={styles.grid}>
      <div className={styles.top}>
        <div className={styles.columns}>
          <span />
          {days.map(day => (
            <div key={day} className={styles.heading} aria-hidden>
              <span>{weekdayShort(day)}</span>
              <DayNumber day={day} mark={day === today && 'strong'} />
            </div>
          ))}
        </div>
        <CalendarAllDayRow events={allDay} me={me} onOpen={onOpen} />
      </div>
      <div className={styles.columns} style={{ height: hours.length * calendarHourHeight }}>
        <div className={styles.hours} aria-hidden>
          {hours.map(hour => <div key={hour}>{String(hour).padStart(2, '0')}</div>)}
        </div>
        {days.map(day => <Day key={day} day={day} events={timed.get(day) ?? none} me={me} onOpen={onOpen} />)}
      </div>
    </ScrollArea>
  )
}

const none: readonly CalendarEvent[] = []

const Day = memo(function Day({ day, events, me, onOpen }: {
  day: string
  events: readonly CalendarEvent[]
  me: string
  onOpen: OpenEvent
}) {
  return (
    <section className={styles.day} aria-label={`${weekdayShort(day)} ${longDateText(day)}`}>
      {placeEvents(events).map(({ event, height, left, top, width }) => (
        <CalendarEventChip
          key={calendarEventKey(event)}
          compact
          event={event}
          me={me}
          hours={hoursToName(event)}
          onPress={onOpen}
          style={{
            position: 'absolute',
            top,
            height,
            left: `calc(${left * 100}% + 2px)`,
            width: `calc(${width * 100}% - ${width === 1 ? 4 : 3}px)`,
          }}
        />
      ))}
    </section>
  )
})
