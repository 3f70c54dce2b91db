import type { ComponentProps } from 'react'
import { classes } from './classes.ts'
import styles from './ScrollArea.module.css'

export type ScrollAreaProps = ComponentProps<'div'> & {
  horizontal?: boolean
  /** Names the area, and lets people scroll it by keys when it holds nothing that takes the focus. */
  label?: string
}

/** Scrolls its content and never what is behind it. A horizontal one hides its scroll bar. */
export function ScrollArea({ horizontal, label, className, ...rest }: ScrollAreaProps) {
  return (
    <div
      className={classes(styles.area, horizontal ? styles.horizontal : styles.vertical, className)}
      role={label ? 'region' : undefined}
      aria-label={label}
      tabIndex={label ? 0 : undefined}
      {...rest}
    />
  )
}
