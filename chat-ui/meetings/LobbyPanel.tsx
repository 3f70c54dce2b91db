/*
 * Shows the guests who wait, with buttons to admit or deny each, and tells screen readers who they
 * are. The decision goes to the caller with the guest's id; the list itself changes only when new
 * guests are passed in.
 */
import type { LobbyDecision, LobbyGuest } from '../../chat-core/api/meetings.ts'
import { LiveText, PillButton, Text } from '../kit/index.ts'
import styles from './people.module.css'

/** Guests who wait for the host. */
export function LobbyPanel({ guests, onDecide }: {
  guests: readonly LobbyGuest[]
  onDecide: (guestId: string, decision: LobbyDecision) => void
}) {
  // Has one entry for each guest in the same order, because the rows look their name up by index.
  // Do not filter or sort it.
  const names = guests.map(guest => guest.display_name || guest.email || 'Gjest')
  // The live text is drawn even with nobody waiting: screen readers announce changes in a region
  // that is already there, so it must exist before the first guest comes.
  return (
    <>
      <LiveText hidden text={names.length > 0 ? `Venter på å slippe inn: ${names.join(', ')}` : ''} />
      {guests.length > 0 && (
        <section className={styles.waiting} aria-label="Venter på å slippe inn">
          <Text as="p" size="label" className={styles.hand} aria-hidden>VENTER PÅ Å SLIPPE INN</Text>
          <ul>
            {guests.map(({ guest_id: id, display_name: name }, index) => (
              <li key={id} className={styles.row}>
                <Text lines={1} className={styles.words}>{names[index]}</Text>
                <PillButton
                  small
                  label="Slipp inn"
                  accessibilityLabel={`Slipp inn ${name || 'gjest'}`}
                  onPress={() => onDecide(id, 'admit')}
                />
                <PillButton
                  small
                  label="Avvis"
                  accessibilityLabel={`Avvis ${name || 'gjest'}`}
                  onPress={() => onDecide(id, 'deny')}
                />
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  )
}
