/*
 * Shows today's bookings of one meeting room, with buttons to join. The day store supplies the
 * status, the rooms and the events, and picking another room goes back to it through select.
 * Before the calendar is connected an invitation to connect takes the place of the list. Joining,
 * opening and connecting are left to the caller.
 */
import { useStore } from 'zustand'
import type { AgendaEvent } from '../../chat-core/api/meetingCalendar.ts'
import { agendaJoinTarget, agendaWhenText } from '../../chat-core/meetings/agenda.ts'
import { chosenMeetingRoom } from '../../chat-core/meetings/meetingDayStore.ts'
import {
  classes, EmptyText, ErrorLine, OptionChips, PillButton, SectionHeader, Text,
} from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import styles from './MeetingRoomCalendarStrip.module.css'

/**
 * Passed on untouched to each row, which uses one of them at most, depending on the kind of
 * meeting.
 */
type Ways = {
  onJoin: (code: string) => void
  /** Opens a meeting that is held elsewhere. */
  onOpenMeet: (url: string) => void
}

/** What goes on today in the meeting rooms of the company. */
export function MeetingRoomCalendarStrip({ onConnect, ...ways }: Ways & { onConnect: (url: string) => void }) {
  const { meetingDay } = useStores()
  // Reads the whole store without a selector, so the strip is drawn again on any change in it.
  const { error, events, loading, rooms, status } = useStore(meetingDay)
  const shown = useStore(meetingDay, chosenMeetingRoom)
  // Until a status is there, nothing is drawn, so the invitation to connect doesn't flash by for
  // somebody who is connected already.
  if (!status) return null
  if (!status.connected) {
    const { connect_url: url } = status
    // Without an address to connect through, the button would lead nowhere, so nothing is shown.
    return url ? <ConnectCalendar onConnect={() => onConnect(url)} /> : null
  }
  // Connected, but with no room to show.
  if (!shown) return null
  // The key is what OptionChips gives back on a change, so it must be the calendar_id that select
  // expects. The chips are used from two rooms up; a single room gets its name as a header. Events
  // already loaded stay in view under an error, but the text for an empty day is held back then,
  // since a failed reading doesn't prove that nothing is booked.
  const options = rooms.map(({ calendar_id: key, display_name: name }) => ({ key, label: name || 'Møterom' }))
  return (
    <section className={styles.strip} aria-label="Møterom">
      {rooms.length > 1 ? (
        <OptionChips options={options} value={shown.calendar_id} onChange={id => void meetingDay.getState().select(id)} />
      ) : (
        <SectionHeader label={(shown.display_name || 'Møterom').toUpperCase()} />
      )}
      {shown.dark && (
        <Text as="p" size="secondary" tone="muted">Vi får ikke lest dette rommet nå, så dagen kan være ufullstendig.</Text>
      )}
      <ErrorLine text={error} />
      {events.length > 0 ? (
        <ul className={styles.events}>
          {events.map(event => <MeetingRoomEventRow key={event.event_id} event={event} {...ways} />)}
        </ul>
      ) : !error && <EmptyText loading={loading} text="Ingenting booket i dag." />}
    </section>
  )
}

/**
 * Gets a callback without arguments, since the strip has already bound the address to it.
 */
function ConnectCalendar({ onConnect }: { onConnect: () => void }) {
  return (
    <section className={styles.connect}>
      <Text as="h2" weight="600">Koble til kalenderen</Text>
      <Text as="p" size="secondary" tone="muted">
        Da ser du møterommets dag her, og kan bli med i dagens møter med ett trykk.
      </Text>
      <PillButton label="Koble til" accessibilityLabel="Koble til Google-kalenderen" onPress={onConnect} />
    </section>
  )
}

function MeetingRoomEventRow({ event, onJoin, onOpenMeet }: Ways & { event: AgendaEvent }) {
  // Also goes into the spoken labels of the buttons, so that several rows with the same visible
  // label can be told apart.
  const title = event.summary || 'Møte'
  // Decides the button: 'nuvra' joins by code here, 'meet' opens an address elsewhere, and without
  // a target the row has no button at all.
  const target = agendaJoinTarget(event)
  return (
    <li className={classes(styles.event, event.live && styles.live)}>
      <span className={styles.texts}>
        <Text lines={1}>{title}</Text>
        <Text size="secondary" lines={1} className={styles.when}>
          {agendaWhenText(event)}{event.pending && ' · lagres…'}
        </Text>
      </span>
      {target?.kind === 'nuvra' && (
        <PillButton icon="video" label="Bli med" accessibilityLabel={`Bli med i ${title}`} onPress={() => onJoin(target.code)} />
      )}
      {target?.kind === 'meet' && (
        <PillButton
          icon="external"
          label="Meet"
          accessibilityLabel={`Åpne ${title} i Google Meet`}
          onPress={() => onOpenMeet(target.url)}
        />
      )}
    </li>
  )
}
