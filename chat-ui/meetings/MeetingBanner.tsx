/*
 * Draws a toolbar with the title of the meeting and two buttons, and keeps no state. Opening the
 * window and leaving are both left to the caller through onOpen and onLeave, and an empty title
 * reads 'Møte'.
 */
import type { ActiveMeeting } from '../../chat-core/meetings/meetingsStore.ts'
import { Icon } from '../icons/index.ts'
import { classes, Pressable } from '../kit/index.ts'
import styles from './MeetingBanner.module.css'

/** Tells that a meeting goes on in a window of its own. */
export function MeetingBanner({ call, onOpen, onLeave }: { call: ActiveMeeting; onOpen: () => void; onLeave: () => void }) {
  return (
    <div className={styles.banner} role="toolbar" aria-label="Møte">
      <Icon name="video" size={15} />
      <span className={styles.title}>{call.room.title || 'Møte'}</span>
      <span className={styles.place}>pågår i møtevinduet</span>
      <Pressable className={classes(styles.button, styles.open)} onPress={onOpen}>Åpne møtevinduet</Pressable>
      <Pressable className={styles.button} onPress={onLeave}>Forlat</Pressable>
    </div>
  )
}
