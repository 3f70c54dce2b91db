import type { ReactNode } from 'react'
import { classes } from './classes.ts'
import styles from './ListScreen.module.css'

/** A list that keeps its place, search and choices while what was opened from it lies over it, in an `Over`. */
export function ListScreen({ list, isCovered, className, children }: {
  list: ReactNode
  isCovered: boolean
  /** Of the list. */
  className?: string
  children?: ReactNode
}) {
  return (
    <div className={styles.screen}>
      <div className={classes(styles.list, className)} inert={isCovered}>{list}</div>
      {children}
    </div>
  )
}
