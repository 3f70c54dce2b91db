import { classes } from './classes.ts'
import styles from './CountBadge.module.css'

/** How many things are new. Draws nothing when there are none. */
export function CountBadge({ count, className }: { count: number; className?: string }) {
  if (count <= 0) return null
  return <span className={classes(styles.badge, className)}>{count > 99 ? '99+' : count}</span>
}
