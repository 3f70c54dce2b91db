import { dayNumber } from '../../chat-core/calendar/texts.ts'
import { classes } from '../kit/index.ts'
import styles from './DayNumber.module.css'

/** The number of a day, on a ground of its own where the day is marked. */
export function DayNumber({ day, mark }: { day: string; mark?: 'soft' | 'strong' | false }) {
  return <span className={classes(styles.number, mark && styles[mark])}>{dayNumber(day)}</span>
}
