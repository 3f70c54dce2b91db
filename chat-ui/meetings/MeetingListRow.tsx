/*
 * Draws one meeting of a list as a row that can be pressed, and hands its code to onJoin. The
 * status picks the icon and the word, and timeOf picks the time that tells most about the meeting.
 */
import type { RoomRow } from '../../chat-core/api/meetings.ts'
import { formatClock, formatListTime, formatShortDate, isSameDay } from '../../chat-core/text/dates.ts'
import { classes, IconTile, Pressable, Text } from '../kit/index.ts'
import { useToday } from '../useToday.ts'
import styles from './MeetingsScreen.module.css'

export function MeetingListRow({ room, onJoin }: { room: RoomRow; onJoin: (code: string) => void }) {
  const { join_code: code, status, title } = room
  const isOpen = status === 'open'
  const today = useToday()
  // A status that is null or not in the table is shown as ended.
  const { icon, text } = states[status ?? ''] ?? ended
  // The whole row can be pressed whatever the status is; the pill on an open meeting is just a
  // sign.
  return (
    <Pressable className={classes(styles.row, isOpen && styles.open)} onPress={() => onJoin(code)}>
      <IconTile round icon={icon} size={40} tone={isOpen ? undefined : 'muted'} />
      <span className={styles.texts}>
        <Text lines={1} weight={isOpen ? '600' : undefined}>{title || 'Møte'}</Text>
        <Text size="secondary" lines={1} className={styles.about}>{text} · {timeOf(room, today)} · kode {code}</Text>
      </span>
      {isOpen && <span className={styles.pill}>Bli med</span>}
    </Pressable>
  )
}

const ended = { icon: 'check', text: 'Avsluttet' } as const
const states: Readonly<Record<string, { icon: 'video' | 'clock'; text: string }>> = {
  open: { icon: 'video', text: 'Pågår' },
  scheduled: { icon: 'clock', text: 'Planlagt' },
}

function timeOf({ created_at: created, opened_at: opened, scheduled_start: planned }: RoomRow, today: Date): string {
  // When it was opened counts before when it was planned, and when it was created is the last
  // resort.
  const time = opened ?? planned ?? created
  // Seen on a Monday, a meeting planned for Wednesday gets both date and clock, while one later
  // the same day goes to formatListTime. So does a row without a time.
  const isAhead = time && Date.parse(time) > Date.now() && !isSameDay(time, today)
  // The time alone would read as today's.
  return isAhead ? `${formatShortDate(time)} ${formatClock(time)}` : formatListTime(time, today)
}
