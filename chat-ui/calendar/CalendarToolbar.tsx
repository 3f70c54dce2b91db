import { calendarTitleFor } from '../../chat-core/calendar/texts.ts'
import type { CalendarView } from '../../chat-core/calendar/windows.ts'
import {
  classes, IconButton, MenuButton, PillButton, Pressable, Row, Spinner, splitWidth, Text, useWindowSize,
} from '../kit/index.ts'
import { useCalendar, useStores } from '../stores.tsx'
import styles from './CalendarScreen.module.css'

/** Steps through time, and chooses how much of it to see. */
export function CalendarToolbar({ anchor, busy }: { anchor: string; busy: boolean }) {
  const { calendar, shell } = useStores()
  const isNarrow = useWindowSize().width < splitWidth
  const view = useCalendar(state => state.view)
  const { setView, step, today } = calendar.getState()
  return (
    <header className={styles.bar}>
      {isNarrow && <MenuButton onPress={() => shell.getState().show({ kind: 'drawer' })} />}
      <IconButton icon="back" label="Forrige" onPress={() => step(-1)} />
      <IconButton icon="chevron-right" label="Neste" onPress={() => step(1)} />
      <PillButton small label="I dag" onPress={today} />
      <Text as="h1" lines={1} weight="600" className={styles.title} aria-live="polite">
        {calendarTitleFor(view, anchor)}
      </Text>
      {busy && <Spinner size={16} label="Henter…" />}
      <CalendarViewPicker view={view} onPick={setView} />
    </header>
  )
}

const calendarViewOptions: readonly { key: CalendarView; label: string }[] = [
  { key: 'day', label: 'Dag' },
  { key: 'week', label: 'Uke' },
  { key: 'month', label: 'Måned' },
]

function CalendarViewPicker({ view, onPick }: { view: CalendarView; onPick: (view: CalendarView) => void }) {
  return (
    <Row gap="xs" role="group" aria-label="Visning">
      {calendarViewOptions.map(({ key, label }) => (
        <Pressable
          key={key}
          className={classes(styles.view, key === view && styles.chosen)}
          aria-pressed={key === view}
          onPress={() => onPick(key)}
        >
          {label}
        </Pressable>
      ))}
    </Row>
  )
}
